/** The amount in a page's price sentence, such as "12 点" in "预计 12 点". A sentence without one counts as unknown. */
export function pointsLabelText(label: string): string {
  const amount = /\d+(?:\.\d+)?\s*点(?:\/\S+)?/.exec(label)?.[0];
  return amount ?? (label.includes('预计扣点') ? label : '');
}
