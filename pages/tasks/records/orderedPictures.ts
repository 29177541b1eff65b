import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { PageKey } from '../../../contracts/values/pages';
import { pageWide } from '../../base/surroundings';
import type { GenerationTask } from './GenerationTask';

/**
 * Pictures of orders that are being prepared. With Vessa 3.5 they get their records only after the uploads, and with
 * full storage later still.
 */
const ordered = pageWide(() => new Set<string>());

const nameOf = (page = '', businessMode = '', pictureKey = ''): string =>
  JSON.stringify([page, businessMode, pictureKey]);

/** Until the order has been sent or refused, 重新生成 on a failed card doesn't make these pictures too. */
export async function whileOrdered<Result>(
  [page, businessMode]: readonly [PageKey, BusinessMode],
  pictureKeys: readonly string[],
  order: () => Promise<Result>,
): Promise<Result> {
  const names = pictureKeys.map((key) => nameOf(page, businessMode, key));
  for (const name of names) ordered().add(name);
  try {
    return await order();
  } finally {
    for (const name of names) ordered().delete(name);
  }
}

export const isOrdered = ({ page, businessMode, details }: GenerationTask): boolean =>
  ordered().has(nameOf(page, businessMode, details?.pictureKey));
