import { useState } from "react";
import type { Backend } from "../shell/backend";
import { Button, Field, MessageLine } from "../shell/controls";
import { Notice } from "../shell/notices";
import { useStore } from "../shell/store";
import type { WalletService } from "../shell/wallet_service";
import { sentenceOf } from "../texts/errors";
import { walletTexts as texts } from "../texts/wallet_texts";
import { AddressBook } from "./address_book";
import { AddressBookView, PaymentRequests } from "./address_book_view";
import { BalanceCard, ScanLine } from "./balance";
import { ClosedWallet } from "./closed_wallet";
import { Consolidation } from "./consolidation";
import { HistoryLoader } from "./history_loader";
import { History } from "./history_view";
import { PaymentForm } from "./payment_form";
import { LastPayment, PaymentFields, PaymentNotice, SendControl } from "./payment_view";
import { Receiving } from "./receiving";
import { IDLE_MINUTES, Wallet } from "./wallet";

export type WalletParts = ReturnType<typeof walletPartsOf>;

// The state that is kept while the user changes between the sections for the wallet and for mining.
export function walletPartsOf(backend: Backend | null, service: WalletService, locked: boolean) {
  const wallet = new Wallet(backend, service, locked);
  return {
    wallet,
    form: new PaymentForm(wallet),
    loader: new HistoryLoader(backend, wallet),
    book: new AddressBook(backend, wallet),
  };
}

export function WalletView({
  parts,
  hidesEndpoint,
}: {
  parts: WalletParts;
  hidesEndpoint: boolean;
}) {
  const { wallet } = parts;
  const { view } = useStore(wallet);
  return (
    <main
      key={String(view === null)}
      id="wallet"
      className="wallet"
      tabIndex={-1}
      aria-labelledby="view-title"
    >
      {view === null ? (
        <ClosedWallet wallet={wallet} hidesEndpoint={hidesEndpoint} />
      ) : (
        <OpenWalletView parts={parts} />
      )}
    </main>
  );
}

export function WalletActions({ wallet }: { wallet: Wallet }) {
  const { view, stale, busy } = useStore(wallet);
  const { chain } = wallet;
  const reconnects = stale || chain === null || chain.finality_paused;
  return (
    <div className="buttons">
      {!view!.network_pending && (
        <Button kind="quiet" disabled={busy} onClick={() => wallet.refresh()}>
          {reconnects ? texts.walletReconnect : texts.walletRefresh}
        </Button>
      )}
      <Button onClick={() => wallet.lock()}>{texts.walletLock}</Button>
    </div>
  );
}

function OpenWalletView({ parts }: { parts: WalletParts }) {
  const { wallet, form, loader, book } = parts;
  const { error } = useStore(wallet);
  const view = wallet.state.view!;
  useStore(form);
  useStore(book);
  const hasBook = view.address_book_preview === true;
  return (
    <>
      <header className="title">
        <h1 id="view-title">{texts.title}</h1>
        <WalletActions wallet={wallet} />
      </header>
      <Notice kind="error" text={error} onDismiss={() => wallet.say("")} />
      <ScanLine wallet={wallet} />
      <BalanceCard wallet={wallet} loader={loader} />
      <div className="columns-of-wallet">
        <Receiving wallet={wallet} form={form} />
        <section className="activity">
          <header>
            <h2>{texts.walletActivity}</h2>
            <SendControl wallet={wallet} form={form} />
          </header>
          <PaymentNotice form={form} />
          <PaymentFields
            wallet={wallet}
            form={form}
            contactOf={hasBook ? (address) => book.contactOf(address) : null}
          />
          <LastPayment wallet={wallet} form={form} />
          {view.manual_consolidation_preview && !form.shown && <Consolidation wallet={wallet} />}
          <History wallet={wallet} form={form} loader={loader} book={book} />
        </section>
      </div>
      {hasBook && (
        <>
          <AddressBookView wallet={wallet} form={form} book={book} />
          <PaymentRequests wallet={wallet} book={book} />
          <Backup wallet={wallet} />
        </>
      )}
      <Security wallet={wallet} />
    </>
  );
}

function Backup({ wallet }: { wallet: Wallet }) {
  const words = texts.walletBackup;
  const [busy, setBusy] = useState(false);
  const [notice, setNotice] = useState("");
  const [error, setError] = useState("");
  const run = async (trial: boolean) => {
    const isCurrent = wallet.asked();
    setBusy(true);
    setNotice("");
    setError("");
    try {
      const done = await wallet.backend!.call("wallet_backup", { trial });
      if (done && isCurrent()) setNotice(trial ? words.verified : words.saved);
    } catch (rejection) {
      if (isCurrent()) setError(sentenceOf(rejection));
    }
    setBusy(false);
  };
  return (
    <section className="row" aria-label={words.heading}>
      <h2>{words.heading}</h2>
      <div>
        <div className="buttons">
          <Button disabled={busy} onClick={() => run(false)}>
            {words.export}
          </Button>
          <Button disabled={busy} onClick={() => run(true)}>
            {words.trial}
          </Button>
        </div>
        {notice && <MessageLine kind="notice" text={notice} />}
        {error && <MessageLine kind="error" text={error} />}
      </div>
    </section>
  );
}

function Security({ wallet }: { wallet: Wallet }) {
  const { idleMinutes, busy, view } = useStore(wallet);
  return (
    <section className="row" aria-label={texts.walletSecurity}>
      <h2>{texts.walletSecurity}</h2>
      <div>
        <Field label={texts.walletAutoLock}>
          <select
            value={idleMinutes}
            onChange={({ target }) => wallet.setIdleMinutes(Number(target.value))}
          >
            {IDLE_MINUTES.map((minutes) => (
              <option key={minutes} value={minutes}>
                {texts.walletLockMinutes(minutes)}
              </option>
            ))}
          </select>
        </Field>
        {view!.phrase_view_preview && (
          <Button disabled={busy} onClick={() => wallet.viewPhrase()}>
            {texts.walletViewPhrase}
          </Button>
        )}
      </div>
    </section>
  );
}
