import { useEffect, useState } from "react";
import type { Backend } from "../shell/backend";
import { AddressText, Button, MessageLine } from "../shell/controls";
import { sentenceOf } from "../texts/errors";
import { walletTexts } from "../texts/wallet_texts";

const texts = walletTexts.walletCsv;

// Shows a table before it leaves the wallet without encryption.
export function CsvControl({
  backend,
  dataset,
  ready = true,
  disabled,
  write,
}: {
  backend: Backend;
  dataset: "history" | "addresses";
  ready?: boolean; // whether all data has been read
  disabled?: boolean;
  write: () => string;
}) {
  const [wanted, setWanted] = useState(false);
  const [data, setData] = useState<string | null>(null);
  const [saved, setSaved] = useState(false);
  const [error, setError] = useState("");
  useEffect(() => {
    if (!wanted || !ready) return;
    setWanted(false);
    setData(write());
  }, [wanted, ready]);

  const save = async () => {
    setError("");
    try {
      if (!(await backend.call("wallet_save_csv", { dataset, data }))) return;
      setData(null);
      setSaved(true);
    } catch (rejection) {
      setError(sentenceOf(rejection));
    }
  };
  if (data !== null) {
    return (
      <div className="csv">
        <AddressText name={texts.contents} text={data} rows={6} />
        <div className="buttons">
          <Button disabled={disabled} onClick={save}>
            {texts.save}
          </Button>
          <Button onClick={() => setData(null)}>{walletTexts.cancel}</Button>
        </div>
        {error && <MessageLine kind="error" text={error} />}
      </div>
    );
  }
  return (
    <div className="csv">
      <Button
        disabled={disabled}
        onClick={() => {
          setSaved(false);
          setWanted(true);
        }}
      >
        {texts.preview[dataset]}
      </Button>
      {wanted && !ready && <p role="status">{texts.waiting}</p>}
      {saved && <p role="status">{texts.saved}</p>}
    </div>
  );
}
