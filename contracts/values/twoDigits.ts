/** "01", "02" and so on: names in lists and folders then sort by number. */
export const twoDigits = (number: number): string => String(number).padStart(2, '0');
