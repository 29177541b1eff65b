import { fileBaseName } from '../../../contracts/values/safeFilePart';
import { makeClientRequestId } from '../../base/requestIds';
import { unfinishedPress } from '../../forms/batch/lastPress';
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
  hasReference: boolean;
};

/** What a restart loses beside the files. */
export interface BuyerShowBatchSettings extends Omit<BuyerShowBatchOptions, 'outputDir'> {
  rows: readonly RowSettings[];
}

const withoutFolder = ({ outputDir, ...options }: BuyerShowBatchOptions) => options;

export const firstBatchSettings = withoutFolder(firstBatchOptions);

export const buyerShowBatchSettings = ({ options, rows }: BuyerShowBatchForm): BuyerShowBatchSettings => ({
  ...withoutFolder(options),
  rows: rows.map(({ id, productFile, referenceFile, ...row }) => ({
    ...row,
    photo: fileAddress(productFile),
    hasReference: referenceFile !== undefined,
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

/**
 * A row for each new photo. Photos of unfinished orders that aren't in the list bring their rows back.
 * `withoutReference` are those that had a buyer's photo then.
 */
export function rowsForPhotos({ businessMode, options, rows }: BuyerShowBatchForm, files: readonly File[]) {
  const listed = new Set(rows.map(({ productFile }) => fileAddress(productFile)));
  const photos = files.map(fileAddress).map((photo) => (listed.has(photo) ? '' : photo));
  const earlier = photos.map((): RowSettings | undefined => undefined);
  const findOrder = () => {
    const left = photos.map((photo, place) => (earlier[place] ? '' : photo));
    const order = unfinishedPress<BuyerShowBatchSettings>(['buyer_show_batch', businessMode], (settings) =>
      orderedSets(left, settings),
    );
    const found = order?.settings.rows.filter(({ orderKey = '' }) => order.keys.includes(orderKey)) ?? [];
    for (const [place, row] of rowsOfPhotos(found, left).entries()) earlier[place] ??= row;
    return order;
  };
  while (findOrder());
  const added = files.map((productFile, place): BuyerShowRow => {
    const { photo, hasReference, ...row } = earlier[place] ?? {
      productName: fileBaseName(productFile.name),
      category: options.category.trim(),
      scene: options.scene.trim(),
    };
    return { ...row, id: makeClientRequestId('buyer-row'), productFile };
  });
  return { added, withoutReference: added.filter((_, place) => earlier[place]?.hasReference) };
}
