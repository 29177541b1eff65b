import { fileBaseName } from '../../../contracts/values/safeFilePart';
import { makeClientRequestId } from '../../base/requestIds';
import { unfinishedSettings } from '../../forms/batch/lastPress';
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
 * The form with a row for each new photo. Photos of an unfinished order that aren't in the list bring their rows back,
 * and into an empty list also the options with which they were ordered. `withoutReference` are the rows that had a
 * buyer's photo then.
 */
export function withPhotos(form: BuyerShowBatchForm, files: readonly File[]) {
  const { businessMode, options } = form;
  const listed = new Set(form.rows.map(({ productFile }) => fileAddress(productFile)));
  const photos = files.map(fileAddress).map((photo) => (listed.has(photo) ? '' : photo));
  const isFirst = listed.size === 0;
  const now: Partial<BuyerShowBatchSettings> = isFirst ? withRows(options, []) : { rows: [] };
  const unfinished = unfinishedSettings(['buyer_show_batch', businessMode], now, ({ rows = [] }) =>
    rowsOfPhotos(rows, photos).map((row) => row?.orderKey ?? ''),
  );
  const { rows: known = [], ...restored } = unfinished ?? {};
  const next = isFirst ? { ...options, ...restored } : options;
  const earlier = rowsOfPhotos(known, photos);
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
