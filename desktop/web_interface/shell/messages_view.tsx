import { useState } from "react";
import { texts } from "../texts/catalogue";
import { formats } from "../texts/formats";
import { Button, MessageLine } from "./controls";
import type { LocalMessage, Messages, OwnerAlert } from "./messages";
import { Notice } from "./notices";
import { useStore } from "./store";

type Category = "release" | "security" | "system";

const titleOf = (message: OwnerAlert | LocalMessage) =>
  "kind" in message ? texts.messages.notice[message.kind] : texts.ownerAlertTitle;
const timeOf = ({ receivedAt }: OwnerAlert) =>
  Number.isFinite(receivedAt) && receivedAt > 0
    ? formats.dateTime(receivedAt)
    : texts.settings.unavailable;
const stateOf = ({ unread }: OwnerAlert) =>
  unread ? texts.ownerAlertUnread : texts.ownerAlertRead;

export function MessagesView({
  messages,
  ownerFeatures,
  onlineRecovery,
}: {
  messages: Messages;
  ownerFeatures: boolean;
  onlineRecovery: boolean;
}) {
  const state = useStore(messages);
  const [chosen, setChosen] = useState<Category>(() => messages.unreadCategory);
  const [openId, setOpenId] = useState<string | null>(null);
  const category = chosen === "release" && !onlineRecovery ? "security" : chosen;
  const lists = { release: [], security: state.owner ?? [], system: state.system };
  const list: (OwnerAlert | LocalMessage)[] = lists[category];
  const open = list.find(({ id }) => id === openId);
  const locked =
    ownerFeatures &&
    category === "security" &&
    state.loaded &&
    !state.ownerFailed &&
    state.owner === null;
  const failure =
    category === "security" && state.ownerFailed
      ? texts.ownerInboxUnavailable
      : category === "system" && state.systemFailed
        ? texts.messages.unavailable
        : "";

  const choose = (category: Category) => {
    setChosen(category);
    setOpenId(null);
  };
  return (
    <main
      id="owner-inbox"
      className="messages with-sidebar"
      tabIndex={-1}
      aria-labelledby="view-title"
    >
      <nav className="sidebar" role="group" aria-label={texts.messages.categories}>
        {(["release", "security", "system"] as const)
          .filter((category) => category !== "release" || onlineRecovery)
          .map((entry) => (
            <button
              key={entry}
              type="button"
              className="entry"
              aria-pressed={entry === category}
              onClick={() => choose(entry)}
            >
              {texts.messages[entry]}
            </button>
          ))}
      </nav>
      <div className="content">
        <h1 id="view-title">{texts.messages.title}</h1>
        {state.actionFailed && (
          <Notice
            kind="error"
            text={texts.messages.actionFailed}
            onDismiss={() => messages.dismiss()}
          />
        )}
        {failure && <MessageLine kind="error" text={failure} />}
        {locked ? (
          <div className="locked-inbox">
            <p>{texts.ownerInboxLocked}</p>
            <Button
              kind="primary"
              disabled={state.pending !== null}
              onClick={() => messages.unlockOwner()}
            >
              {texts.ownerInboxUnlock}
            </Button>
          </div>
        ) : open ? (
          <MessageDetail message={open} messages={messages} onBack={() => setOpenId(null)} />
        ) : (
          !failure && <MessageList list={list} onOpen={setOpenId} />
        )}
      </div>
    </main>
  );
}

function MessageList({
  list,
  onOpen,
}: {
  list: (OwnerAlert | LocalMessage)[];
  onOpen: (id: string) => void;
}) {
  if (list.length === 0) return <p className="none">{texts.messages.empty}</p>;
  return (
    <ul className="message-list">
      {list.map((message) => (
        <li key={message.id} className={message.unread ? "unread" : undefined}>
          <button type="button" onClick={() => onOpen(message.id)}>
            <span className="title">{titleOf(message)}</span>
            <time>{timeOf(message)}</time>
            <span className="state">{stateOf(message)}</span>
          </button>
        </li>
      ))}
    </ul>
  );
}

function MessageDetail({
  message,
  messages,
  onBack,
}: {
  message: OwnerAlert | LocalMessage;
  messages: Messages;
  onBack: () => void;
}) {
  const { pending } = useStore(messages);
  return (
    <article className="message-detail">
      <Button onClick={onBack}>{texts.messages.back}</Button>
      <h2>{titleOf(message)}</h2>
      <dl className="facts">
        <dt>{texts.ownerAlertId}</dt>
        <dd className="identifier">{message.id}</dd>
        <dt>{texts.ownerAlertTime}</dt>
        <dd>{timeOf(message)}</dd>
        <dt>{texts.messages.status}</dt>
        <dd>{stateOf(message)}</dd>
      </dl>
      {message.unread && (
        <Button
          kind="primary"
          disabled={pending !== null}
          onClick={() => messages.acknowledge(message)}
        >
          {texts.ownerAlertAcknowledge}
        </Button>
      )}
    </article>
  );
}
