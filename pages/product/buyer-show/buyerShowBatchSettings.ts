import { fileBaseName } from '../../../contracts/values/safeFilePart';
import { makeClientRequestId } from '../../base/requestIds';
import { unfinishedPresses } from '../../forms/batch/lastPress';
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

/** Where new rows have their texts from the options `before`, they get those of the options `after`. */
export function withChangedTexts(
  rows: readonly BuyerShowRow[],
  before: RowTexts,
  after: RowTexts,
): BuyerShowRow[] {
  const changed = (row: BuyerShowRow, field: keyof RowTexts) =>
    row[field] === before[field].trim() ? after[field].trim() : row[field];
  return rows.map((row) =>
    row.orderKey ? row : { ...row, category: changed(row, 'category'), scene: changed(row, 'scene') },
  );
}

/** A row for each new photo. Photos of unfinished orders bring back those rows that aren't in the list. */
export function rowsForPhotos(
  { businessMode, options, rows }: BuyerShowBatchForm,
  files: readonly File[],
): BuyerShowRow[] {
  const listed = rows.map(({ productFile }) => fileAddress(productFile));
  const photos = files.map(fileAddress);
  const orders = unfinishedPresses<BuyerShowBatchSettings>(['buyer_show_batch', businessMode], (settings) =>
    orderedSets(photos, settings),
  );
  const ordered = orders.flatMap(({ settings, keys }) =>
    settings.rows.filter(({ orderKey = '' }) => keys.includes(orderKey)),
  );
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
