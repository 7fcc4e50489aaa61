import { plainDuv } from "../texts/formats";
import { walletTexts as texts } from "../texts/wallet_texts";
import { Cell, csvOf } from "./csv";
import { batchHeight, HistoryContext, Item, statusText } from "./history";

function rowOf(item: Item, { chain, annotations }: HistoryContext): Cell[] {
  const { batch, kind, time } = item;
  const height = batch ? batchHeight(batch) : item.height;
  const annotation = annotations?.[item.annotationKey];
  const status = batch
    ? texts.walletActivityPresentation.partialInclusion(batch.included_count, batch.part_count)
    : statusText({ ...item, sent: kind === "sent" }, chain, null);
  return [
    time === null ? "" : new Date(time * 1000).toISOString(),
    texts.walletHistoryKind[kind],
    { number: plainDuv(item.atoms) },
    { number: String(item.atoms) },
    height === null ? "" : { number: String(height) },
    status,
    annotation?.label ?? "",
    annotation?.note ?? "",
  ];
}

export const historyCsv = (items: Item[], context: HistoryContext) =>
  csvOf(
    texts.walletCsv.historyColumns,
    items.map((item) => rowOf(item, context)),
  );
