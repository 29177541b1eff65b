import { fileBaseName } from '../../../contracts/values/safeFilePart';
import { makeClientRequestId } from '../../base/requestIds';
import { isUnfinished, pressesWith } from '../../forms/batch/lastPress';
import { pageHistory } from '../../tasks/records/generationTaskStore';
import { fileAddress } from '../../tasks/records/requestKey';
import {
  type BuyerShowBatchForm,
  type BuyerShowBatchOptions,
  type BuyerShowRow,
  firstBatchOptions,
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

type RowTexts = Pick<BuyerShowRow, 'category' | 'scene'>;

/** Where a new row has its texts from the options `before`, it gets those of the options `after`. */
export function withChangedTexts<Row extends RowTexts & Pick<BuyerShowRow, 'orderKey'>>(
  row: Row,
  before: RowTexts,
  after: RowTexts,
): Row {
  const changed = (field: keyof RowTexts) =>
    row[field] === before[field].trim() ? after[field].trim() : row[field];
  return row.orderKey ? row : { ...row, category: changed('category'), scene: changed('scene') };
}

/** `orderedSets` of the rows, without those that were edited since. The options fill in what is still blank. */
export function setsOfRows(form: BuyerShowBatchForm, order: BuyerShowBatchSettings): string[] {
  const nameOf = ({ photo, productName, category, scene }: RowSettings) =>
    JSON.stringify([photo, productName, category || order.category, scene || order.scene]);
  const { rows } = buyerShowBatchSettings(form);
  const names = new Set(rows.map((row) => nameOf(withChangedTexts(row, form.options, order))));
  const photos = rows.map(({ photo }) => photo);
  return orderedSets(photos, { ...order, rows: order.rows.filter((row) => names.has(nameOf(row))) });
}

/**
 * A row for each new photo. Photos that were ordered earlier bring back those rows that aren't in the list. Of a complete
 * order these are new rows, whose sets can be ordered once more.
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
  const ordered = orders.flatMap((press) => {
    const { settings, keys } = press;
    const known = settings.rows.filter(({ orderKey = '' }) => keys.includes(orderKey));
    if (isUnfinished(press, history)) return known;
    return known.map(({ orderKey: _, ...row }) => withChangedTexts(row, settings, options));
  });
  const earlier = rowsOfPhotos(ordered, [...listed, ...photos]).slice(listed.length);
  return files.map((productFile, place) => {
    const { photo, ...row } = earlier[place] ?? {
      productName: fileBaseName(productFile.name),
      category: options.category.trim(),
      scene: options.scene.trim(),
    };
    return { ...row, id: makeClientRequestId('buyer-row'), productFile };
  });
}
