import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { PageKey } from '../../../contracts/values/pages';
import { currentAccountScope } from '../../base/accountScope';
import { pageWide } from '../../base/surroundings';
import type { GenerationTask } from './GenerationTask';
import { announceTaskChange, pageTasks } from './generationTaskStore';

/**
 * The pictures of orders that are being prepared, each with the ids of the page's earlier requests. With Vessa 3.5 an
 * order gets its own records only after the uploads, and with full storage later still.
 */
const ordered = pageWide(() => new Map<string, ReadonlySet<string>>());

const nameOf = (page = '', businessMode = '', pictureKey = ''): string =>
  JSON.stringify([currentAccountScope().accountScope, page, businessMode, pictureKey]);

/** Until the order has been sent or refused, 重新生成 on a failed card doesn't make these pictures too. */
export async function whileOrdered<Result>(
  [page, businessMode]: readonly [PageKey, BusinessMode],
  pictureKeys: readonly string[],
  order: () => Promise<Result>,
  known: readonly GenerationTask[] = pageTasks(page, businessMode),
): Promise<Result> {
  const names = pictureKeys.map((key) => nameOf(page, businessMode, key));
  const earlier = new Set(known.map(({ id }) => id));
  const pictures = ordered();
  for (const name of names) pictures.set(name, earlier);
  try {
    return await order();
  } finally {
    // A request for one of them may have begun meanwhile.
    for (const name of names) if (pictures.get(name) === earlier) pictures.delete(name);
    // The last record of the order was written before.
    announceTaskChange();
  }
}

export const countOrdered = (): number => ordered().size;

/** Whether an order that came after this request is about to make its picture. */
export const isOrdered = ({ id, page, businessMode, details }: GenerationTask): boolean =>
  ordered()
    .get(nameOf(page, businessMode, details?.pictureKey))
    ?.has(id) === true;

/** Whether an order is about to make the picture, also one that was given before the page was opened anew. */
export const isBeingOrdered = (
  [page, businessMode]: readonly [PageKey, BusinessMode],
  key: string,
): boolean => ordered().has(nameOf(page, businessMode, key));
