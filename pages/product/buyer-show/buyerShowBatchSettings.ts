import { isSameJson } from '../../../contracts/values/records';
import { fileBaseName } from '../../../contracts/values/safeFilePart';
import { makeClientRequestId } from '../../base/requestIds';
import { isUnfinished, pressesWith } from '../../forms/batch/lastPress';
import { loadFormDraft } from '../../forms/formDrafts';
import { pageHistory } from '../../tasks/records/generationTaskStore';
import { fileAddress } from '../../tasks/records/requestKey';
import {
  type BuyerShowBatchForm,
  type BuyerShowBatchOptions,
  type BuyerShowRow,
  firstBatchOptions,
  type RowTexts,
  rowTexts,
} from './BuyerShowRow';

type RowSettings = Omit<BuyerShowRow, 'id' | 'productFile' | 'referenceFile'> & {
  /** The `fileAddress` of its product photo. */
  photo: string;
};

/** What a restart loses beside the files. */
export interface BuyerShowBatchSettings extends Omit<BuyerShowBatchOptions, 'outputDir'> {
  rows: readonly RowSettings[];
}

const withoutFolder = ({ outputDir, ...options }: BuyerShowBatchOptions) => options;

export const firstBatchSettings = withoutFolder(firstBatchOptions);

/** With the sets that the rows were last ordered as. */
export const buyerShowBatchSettings = ({ options, rows }: BuyerShowBatchForm): BuyerShowBatchSettings => ({
  ...withoutFolder(options),
  rows: rows.map(({ id, productFile, referenceFile, ...row }) => ({
    ...row,
    photo: fileAddress(productFile),
    hadReference: row.hadReference || referenceFile !== undefined,
  })),
});

/** Each photo's row. Of several rows with one photo, each is given once. */
function rowsOfPhotos(rows: readonly RowSettings[], photos: readonly string[]): (RowSettings | undefined)[] {
  const left = [...rows];
  return photos.map((photo) => {
    const place = left.findIndex((row) => row.photo === photo);
    return place < 0 ? undefined : left.splice(place, 1)[0];
  });
}

/** The sets that an order has made of the photos; these are `fileAddress`es. */
export const orderedSets = (photos: readonly string[], { rows }: BuyerShowBatchSettings): string[] =>
  rowsOfPhotos(rows, photos).map((row) => row?.orderKey ?? '');

/** The texts that the row of an order was ordered with. Versions before this one kept them only in the row. */
const textsOf = (row: RowSettings, order: BuyerShowBatchSettings): RowTexts =>
  row.orderedTexts ?? rowTexts(row, order);

/** The row without what 恢复设置 has brought. */
export const ownRow = ({ isRestored, kept, ...row }: BuyerShowRow): BuyerShowRow =>
  isRestored || !kept ? row : { ...row, kept };

/** The row with the texts of its last order, whatever the form says from now on. */
function keepingTexts(row: BuyerShowRow): BuyerShowRow {
  const own = ownRow(row);
  const { kept, orderedTexts } = own;
  if (kept || !orderedTexts) return row;
  // One that was typed into the row can still be taken away there.
  const scene = own.scene.trim() === orderedTexts.scene ? '' : orderedTexts.scene;
  return { ...own, kept: { ...orderedTexts, scene } };
}

/**
 * Once there are new photos among them, the form's texts are for these, and what was ordered before keeps its own. So does
 * what is in the list when photos of another type come.
 */
export function rowsWith(rows: readonly BuyerShowRow[], added: readonly BuyerShowRow[]): BuyerShowRow[] {
  const isJoined = ({ orderedTexts }: BuyerShowRow) =>
    added.some((next) => next.orderedTexts?.category !== orderedTexts?.category);
  const all = [...rows.map((row) => (isJoined(row) ? keepingTexts(row) : row)), ...added];
  return all.every(({ orderKey }) => orderKey) ? all : all.map(keepingTexts);
}

/**
 * The rows with the texts that they need beside the options of an order: photos of the order those that they were ordered
 * with, others those that they show now.
 */
export function rowsBeside(
  { rows, options }: BuyerShowBatchForm,
  order: BuyerShowBatchSettings,
): BuyerShowRow[] {
  const ordered = order.rows.filter(({ orderKey }) => orderKey);
  const photos = rows.map(({ productFile }) => fileAddress(productFile));
  const earlier = rowsOfPhotos(ordered, photos).map((row) => row && textsOf(row, order));
  return rows.map((row, place) => {
    const own = ownRow(row);
    if (own.orderedTexts) return isSameJson(rowTexts(own, order), own.orderedTexts) ? own : keepingTexts(own);
    const texts = earlier[place] ?? rowTexts(rowTexts(row, options), order);
    const beside = (name: keyof RowTexts) =>
      own[name].trim() || texts[name] === order[name].trim() ? undefined : texts[name];
    return { ...own, kept: { category: beside('category'), scene: beside('scene') }, isRestored: true };
  });
}

/** The row without those of its texts that one of the forms has given it. */
export function withoutTexts<Row extends RowTexts>(row: Row, forms: readonly RowTexts[]): Row {
  const given = new Set(forms.flatMap(({ category, scene }) => [category.trim(), scene.trim()]));
  const own = (text: string) => (given.has(text.trim()) ? '' : text);
  return { ...row, category: own(row.category), scene: own(row.scene) };
}

/**
 * A row for each new photo. Photos that were ordered earlier bring back those rows that aren't in the list. Of a complete
 * order these are new rows, whose sets can be ordered once more. The others keep their texts if the form names another
 * type, unless that was typed since the last order and corrects theirs.
 */
export function rowsForPhotos(
  { businessMode, options, rows }: BuyerShowBatchForm,
  files: readonly File[],
): BuyerShowRow[] {
  const listed = rows.map(({ productFile }) => fileAddress(productFile));
  const photos = files.map(fileAddress);
  const place = ['buyer_show_batch', businessMode] as const;
  const history = pageHistory(...place);
  const orders = pressesWith<BuyerShowBatchSettings>(place, (settings) => orderedSets(photos, settings));
  const forms = pressesWith<BuyerShowBatchSettings>(place, ({ rows }) =>
    rows.map(({ orderKey = '' }) => orderKey),
  ).map(({ settings }) => settings);
  // Versions before this one copied the form's texts into new rows.
  const withOwnTexts = (row: RowSettings, order: BuyerShowBatchSettings): RowSettings =>
    row.orderedTexts ? row : { ...withoutTexts(row, forms), orderedTexts: rowTexts(row, order) };
  const ordered = orders.flatMap((press) => {
    const { settings, keys } = press;
    const known = settings.rows
      .filter(({ orderKey = '' }) => keys.includes(orderKey))
      .map((row) => withOwnTexts(row, settings));
    return isUnfinished(press, history)
      ? known
      : known.map(({ orderKey, orderedTexts, kept, ...row }) => row);
  });
  const earlier = rowsOfPhotos(ordered, [...listed, ...photos]).slice(listed.length);
  const type = options.category.trim();
  // An earlier order may have brought it, too.
  const isTyped = type === loadFormDraft(...place).params.category?.trim();
  // Photos of several types are several products: one type doesn't correct them. Rows with another type of their own
  // don't count.
  const types = new Set(
    [...rows, ...earlier].flatMap((row) =>
      row && ['', type].includes(row.category.trim()) ? row.orderedTexts?.category : [],
    ),
  );
  const isCorrected = isTyped && type !== forms[0]?.category.trim() && types.size === 1;
  return files.map((productFile, place) => {
    const { photo, ...settings } = earlier[place] ?? {
      productName: fileBaseName(productFile.name),
      category: '',
      scene: '',
    };
    const row: BuyerShowRow = { ...settings, id: makeClientRequestId('buyer-row'), productFile };
    if (type === '' || type === row.orderedTexts?.category) return row;
    return isCorrected ? { ...row, kept: undefined } : keepingTexts(row);
  });
}
