import { useState } from "react";
import { Button, Disclosure, MessageLine } from "../shell/controls";
import { useStore } from "../shell/store";
import { sentenceOf } from "../texts/errors";
import { walletTexts } from "../texts/wallet_texts";
import { atoms, Chain, ConsolidationAttempt } from "./records";
import type { Wallet } from "./wallet";

const texts = walletTexts.walletManualConsolidation;

interface Review {
  plan_id: string;
  part_count: number;
  total_fee_atoms: string;
}

interface Result {
  reviewed_parts: number;
  attempts: ConsolidationAttempt[];
  needs_review: boolean;
}

interface Reply {
  manual_review?: Review | null;
  manual_result?: Result | null;
}

// How many blocks confirm a transaction, if the history has it.
function confirmationsOf({ transaction_id }: ConsolidationAttempt, chain: Chain | null) {
  const entry = chain?.history.find(
    (row) => row.transaction_id === transaction_id && row.height <= chain.height,
  );
  return entry ? chain!.height - entry.height + 1 : 0;
}

function statusOf(attempt: ConsolidationAttempt, confirmations: number): string {
  const { release_outcome: outcome, admission_confirmed } = attempt;
  if (outcome === "final_absent") return texts.finalAbsent;
  if (confirmations > 0) return texts.confirmations(confirmations);
  if (outcome === "included") return texts.confirmedWithoutCount;
  if (outcome === "unknown") return texts.settlementUnknown;
  return admission_confirmed ? texts.awaitingBlock : texts.uncertain;
}

// Brings many small balances together, when the user wants it.
export function Consolidation({ wallet }: { wallet: Wallet }) {
  const { busy: walletBusy, stale } = useStore(wallet);
  const { chain, scans } = wallet;
  const [busy, setBusy] = useState(false);
  const [review, setReview] = useState<Review | null>(null);
  const [result, setResult] = useState<Result | null>(null);
  const [told, setTold] = useState({ text: "", failed: false });

  const ask = async (request: object) => {
    const isCurrent = wallet.asked();
    setBusy(true);
    setReview(null);
    setTold({ text: "", failed: false });
    try {
      const reply = await wallet.backend!.call<Reply>("wallet_consolidation_fee", { request });
      if (isCurrent()) return reply;
    } catch (rejection) {
      if (isCurrent()) setTold({ text: sentenceOf(rejection), failed: true });
    } finally {
      setBusy(false);
    }
    return null;
  };
  const prepare = async () => {
    const reply = await ask({ action: "review_manual" });
    if (reply === null) return;
    setReview(reply.manual_review ?? null);
    if (!reply.manual_review) setTold({ text: texts.noPlan, failed: false });
  };
  const confirm = async () => {
    setResult(null);
    const reply = await ask({ action: "confirm_manual", plan_id: review!.plan_id });
    if (reply === null) return;
    setResult(reply.manual_result ?? null);
    if (!reply.manual_result) setTold({ text: texts.reviewAgain, failed: true });
  };

  const unavailable = chain?.consolidation_history_unavailable === true;
  const disabled =
    busy || walletBusy || scans || stale || chain === null || chain.finality_paused || unavailable;
  return (
    <Disclosure title={texts.heading}>
      <p>{texts.description}</p>
      {unavailable && <MessageLine kind="error" text={texts.historyUnavailable} />}
      {review === null ? (
        <Button disabled={disabled} onClick={prepare}>
          {texts.review}
        </Button>
      ) : (
        <>
          <p>{texts.quote(review.part_count, atoms(review.total_fee_atoms))}</p>
          <div className="buttons">
            <Button disabled={disabled} onClick={confirm}>
              {texts.confirm}
            </Button>
            <Button disabled={busy} onClick={() => setReview(null)}>
              {texts.cancel}
            </Button>
          </div>
        </>
      )}
      {busy && <p role="status">{texts.working}</p>}
      {told.text && <MessageLine kind={told.failed ? "error" : "notice"} text={told.text} />}
      <Attempts chain={chain} result={result} />
    </Disclosure>
  );
}

function Attempts({ chain, result }: { chain: Chain | null; result: Result | null }) {
  const known = new Map(
    (chain?.consolidation_attempts ?? []).map((attempt) => [attempt.operation_id, attempt]),
  );
  const own = (result?.attempts ?? []).map((attempt) => known.get(attempt.operation_id) ?? attempt);
  const all = [
    ...new Map([...own, ...known.values()].map((one) => [one.operation_id, one])).values(),
  ];
  const isConfirmed = (attempt: ConsolidationAttempt) => confirmationsOf(attempt, chain) > 0;
  const submitted = own.filter((one) => one.admission_confirmed || isConfirmed(one));
  const included = own.filter(
    (one) =>
      one.release_outcome !== "final_absent" &&
      (one.release_outcome === "included" || isConfirmed(one)),
  );
  return (
    <>
      {result && <p>{texts.progress(result.reviewed_parts, submitted.length, included.length)}</p>}
      {result && submitted.length < own.length && own.length < result.reviewed_parts && (
        <p>{texts.wavePaused}</p>
      )}
      {result?.needs_review && <p>{texts.reviewAgain}</p>}
      {all.length > 0 && (
        <ul className="attempts">
          {all.map((attempt) => (
            <li key={attempt.operation_id}>
              <p className="identifier">{attempt.transaction_id}</p>
              <p>{statusOf(attempt, confirmationsOf(attempt, chain))}</p>
            </li>
          ))}
        </ul>
      )}
    </>
  );
}
