/** Puts an item in the place of another one; those between them move up. */
export function moveItemById<Item extends { id: string }>(
  items: readonly Item[],
  id: string,
  targetId: string,
): readonly Item[] {
  const from = items.findIndex((item) => item.id === id);
  const to = items.findIndex((item) => item.id === targetId);
  const item = items[from];
  if (!item || to < 0 || from === to) return items;
  return items.toSpliced(from, 1).toSpliced(to, 0, item);
}
