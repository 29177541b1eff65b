const digits = (value: number, length = 2): string => String(value).padStart(length, '0');

const dateParts = (time: Date): string[] => [
  digits(time.getFullYear(), 4),
  digits(time.getMonth() + 1),
  digits(time.getDate()),
];

const timeParts = (time: Date): string[] => [
  digits(time.getHours()),
  digits(time.getMinutes()),
  digits(time.getSeconds()),
];

/** For file names and ids, such as 20250131090507123_a1b2c3: local time, then random digits. */
export function uniqueStamp(): string {
  const now = new Date();
  const random = Math.floor(Math.random() * 0x1000000);
  const time = [...dateParts(now), ...timeParts(now), digits(now.getMilliseconds(), 3)].join('');
  return `${time}_${random.toString(16).padStart(6, '0')}`;
}

/** For folder names: 20250131_090507. */
export function compactLocalTimestamp(time = new Date()): string {
  return `${dateParts(time).join('')}_${timeParts(time).join('')}`;
}

/** Local time with its UTC offset: 2025-01-31T09:05:07+08:00. */
export function localIsoWithOffset(time = new Date()): string {
  const ahead = -time.getTimezoneOffset();
  const minutes = Math.abs(ahead);
  const offset = `${ahead < 0 ? '-' : '+'}${digits(Math.floor(minutes / 60))}:${digits(minutes % 60)}`;
  return `${dateParts(time).join('-')}T${timeParts(time).join(':')}${offset}`;
}

/** The time of day for display: 09:05:07. */
export function nowText(time = new Date()): string {
  return timeParts(time).join(':');
}

/** The day out of a time text of the service; a text that holds none is shown as it is. */
export function formatDateOnly(text: string): string {
  const trimmed = text.trim();
  const day = /\d{4}-\d{2}-\d{2}/.exec(trimmed)?.[0];
  if (day) return day;
  const time = new Date(trimmed);
  return Number.isNaN(time.getTime()) ? trimmed : dateParts(time).join('-');
}

/** Milliseconds, or 0 for an unreadable text. A time of the service without a zone is China Standard Time. */
export function parseServerTime(text: string): number {
  return Date.parse(/(?:z|gmt|[+-]\d{2}:\d{2})$/i.test(text) ? text : `${text}+08:00`) || 0;
}

/**
 * Local date and 24-hour time: 2025/1/31 09:05:07. A text that is no date is shown as it is, an empty one as "-". No
 * shared formatter: it would keep its time zone when the computer is taken to another.
 */
export function localDateTimeText(text: string): string {
  const time = new Date(parseServerTime(text));
  if (time.getTime() === 0) return text || '-';
  return `${time.getFullYear()}/${time.getMonth() + 1}/${time.getDate()} ${nowText(time)}`;
}
