import { fileBaseName } from '../../../contracts/values/safeFilePart';
import { makeClientRequestId } from '../../base/requestIds';
import { unfinishedSettings } from '../../forms/batch/lastPress';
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
 * The form with a row for each new photo. Photos of an unfinished order that aren't in the list bring the options and
 * rows back with which they were ordered; only the rows, when the options were changed beside other rows of that order.
 * `withoutReference` are the rows that had a buyer's photo then.
 */
export function withPhotos(form: BuyerShowBatchForm, files: readonly File[]) {
  const { businessMode, options } = form;
  const { outputDir, ...chosen } = options;
  const listed = new Set(form.rows.map(({ productFile }) => fileAddress(productFile)));
  const photos = files.map(fileAddress).map((photo) => (listed.has(photo) ? '' : photo));
  const first = withRows(firstBatchOptions, []);
  const unfinishedFor = (now: Partial<BuyerShowBatchSettings>) =>
    unfinishedSettings(['buyer_show_batch', businessMode], { first, now }, ({ rows }) =>
      rowsOfPhotos(rows, photos).map((row) => row?.orderKey ?? ''),
    );
  const found = unfinishedFor(chosen);
  const ordered = new Set(form.rows.flatMap(({ orderKey }) => orderKey ?? []));
  const begun = found || ordered.size === 0 ? [] : (unfinishedFor({})?.rows ?? []);
  const isListed = begun.some(({ orderKey = '' }) => ordered.has(orderKey));
  const unfinished = found ?? (isListed ? withRows(options, begun) : undefined);
  const { rows: known = [], ...restored } = unfinished ?? {};
  const next = { ...options, ...restored };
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
