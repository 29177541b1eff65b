import { localIsoWithOffset, parseServerTime } from '../../../contracts/values/stamps';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

export function formatRelativeTime(text: string, now = Date.now()): string {
  const time = parseServerTime(text);
  if (!time) return '';
  const age = now - time;
  if (age < MINUTE) return '刚刚';
  if (age < HOUR) return `${Math.floor(age / MINUTE)} 分钟前`;
  if (age < DAY) return `${Math.floor(age / HOUR)} 小时前`;
  return age < 30 * DAY ? `${Math.floor(age / DAY)} 天前` : localIsoWithOffset(new Date(time)).slice(0, 10);
}
