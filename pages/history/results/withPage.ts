import { recordText } from '../../../contracts/values/fieldText';
import type { PlainRecord } from '../../../contracts/values/records';

const idOf = (record: PlainRecord): string => recordText(record, ['id', 'task_id', 'taskId']);

/**
 * The records of a list, the newest first, with a page that was read at this offset. New records move the others
 * back, so pages overlap. If the first page has nothing in common with the list, records between them are missing, and
 * the list begins anew.
 */
export function withPage(
  records: readonly PlainRecord[],
  page: readonly PlainRecord[],
  offset: number,
): PlainRecord[] {
  const read = new Set(page.map(idOf));
  const others = records.filter((record) => !read.has(idOf(record)));
  if (offset > 0) return [...others, ...page];
  return others.length < records.length ? [...page, ...others] : [...page];
}
