/** The percentage of an accepted request of the image page after so many polls. */
export const pollProgress = (polls: number): number => Math.min(90, 55 + 2 * polls);
