const RECORDS_PER_PIECE = 200;

/**
 * `JSON.stringify(list, null, 2)` in pieces, so that a large list is never held as one text. `indent` goes before
 * every line but the first, for a list inside an object.
 */
export function* jsonListPieces(list: readonly unknown[], indent = ''): Generator<string> {
  for (let start = 0; start < list.length; start += RECORDS_PER_PIECE) {
    const lines = JSON.stringify(list.slice(start, start + RECORDS_PER_PIECE), null, 2).slice(1, -2);
    yield (start === 0 ? '[' : ',') + (indent ? lines.replaceAll('\n', `\n${indent}`) : lines);
  }
  yield list.length === 0 ? '[]' : `\n${indent}]`;
}
