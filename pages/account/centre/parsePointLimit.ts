import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { typedPoints } from '../../../contracts/values/points';

/** A typed limit; null for a blank one, which means no limit. */
export function parsePointLimit(text: string, label: string): number | null {
  const typed = typedPoints(text);
  if (!typed) return null;
  if (!/^\d+(?:\.\d{1,2})?$/.test(typed))
    throw new UserRefusal(`${label}必须是大于等于 0 的数字，最多保留 2 位小数`);
  const limit = Number(typed);
  if (!Number.isFinite(limit)) throw new UserRefusal(`${label}必须是大于等于 0 的数字`);
  return limit;
}
