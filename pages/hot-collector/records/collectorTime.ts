import { nowText } from '../../../contracts/values/stamps';

/** NaN unless the text begins with a date: `Date.parse` alone finds a date in almost any text with a number. */
export const parseCollectorTime = (text: string): number =>
  /^\d{4}[-/]\d{1,2}[-/]\d/.test(text) ? Date.parse(text) : Number.NaN;

/** Local time such as "2024/5/1 09:05:03". Any other text is shown as it is. */
export function formatCollectorTime(text: string): string {
  const time = new Date(parseCollectorTime(text));
  if (Number.isNaN(time.getTime())) return text || '-';
  return `${time.getFullYear()}/${time.getMonth() + 1}/${time.getDate()} ${nowText(time)}`;
}
