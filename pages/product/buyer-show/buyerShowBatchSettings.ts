import { fileBaseName } from '../../../contracts/values/safeFilePart';
import { makeClientRequestId } from '../../base/requestIds';
import { unfinishedSettings } from '../../forms/batch/oldLastPress';
import { fileAddress } from '../../tasks/records/requestKey';
import type { BuyerShowBatchForm, BuyerShowBatchOptions, BuyerShowRow } from './BuyerShowRow';

type RowSettings = Omit<BuyerShowRow, 'id' | 'productFile' | 'referenceFile'> & {
  /** The `fileAddress` of its product photo. */
  photo: string;
  hasReference: boolean;
};

/** What a restart loses beside the files. */
export interface BuyerShowBatchSettings extends Omit<BuyerShowBatchOptions, 'outputDir'> {
  rows: readonly RowSettings[];
}

const withRows = (
  { outputDir, ...options }: BuyerShowBatchOptions,
  rows: readonly RowSettings[],
): BuyerShowBatchSettings => ({ ...options, rows });

export const buyerShowBatchSettings = ({ options, rows }: BuyerShowBatchForm): BuyerShowBatchSettings =>
  withRows(
    options,
    rows.map(({ id, productFile, referenceFile, ...row }) => ({
      ...row,
      photo: fileAddress(productFile),
      hasReference: referenceFile !== undefined,
    })),
  );

/** Each photo's row. Of several rows with one photo, each is given once. */
function rowsOfPhotos(rows: readonly RowSettings[], photos: readonly string[]): (RowSettings | undefined)[] {
  const left = [...rows];
  return photos.map((photo) => {
    const place = left.findIndex((row) => row.photo === photo);
    return place < 0 ? undefined : left.splice(place, 1)[0];
  });
}

/**
 * The form with a row for each new photo. Photos of unfinished orders that aren't in the list bring their rows back,
 * and into an empty list also the options of the last order. `withoutReference` are the rows that had a buyer's photo
 * then.
 */
export function withPhotos(form: BuyerShowBatchForm, files: readonly File[]) {
  const { businessMode, options } = form;
  const listed = new Set(form.rows.map(({ productFile }) => fileAddress(productFile)));
  const photos = files.map(fileAddress).map((photo) => (listed.has(photo) ? '' : photo));
  const isFirst = listed.size === 0;
  const earlier = photos.map((): RowSettings | undefined => undefined);
  /** Adds the rows of one unfinished order. */
  function findOrder(now: Partial<BuyerShowBatchSettings>) {
    const left = photos.map((photo, place) => (earlier[place] ? '' : photo));
    const order = unfinishedSettings(['buyer_show_batch', businessMode], now, ({ rows = [] }) =>
      rowsOfPhotos(rows, left).map((row) => row?.orderKey ?? ''),
    );
    for (const [place, row] of rowsOfPhotos(order?.rows ?? [], left).entries()) earlier[place] ??= row;
    return order;
  }
  const unfinished = findOrder(isFirst ? withRows(options, []) : { rows: [] });
  let order = unfinished;
  while (order) order = findOrder({ rows: [] });
  const { rows: _, ...restored } = unfinished ?? {};
  const next = isFirst ? { ...options, ...restored } : options;
  const added = files.map((productFile, place): BuyerShowRow => {
    const { photo, hasReference, ...row } = earlier[place] ?? {
      productName: fileBaseName(productFile.name),
      category: next.category.trim(),
      scene: next.scene.trim(),
    };
    return { ...row, id: makeClientRequestId('buyer-row'), productFile };
  });
  return {
    form: { ...form, options: next, rows: [...form.rows, ...added] },
    isRestored: unfinished !== undefined,
    withoutReference: added.filter((_, place) => earlier[place]?.hasReference),
  };
}
