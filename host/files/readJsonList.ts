import { createReadStream } from 'node:fs';
import { readFile } from 'node:fs/promises';

/** Stands between two records of a list that `jsonListPieces` wrote. No JSON string holds a line break. */
const RECORD_END = '\n  },';

/**
 * Reads a JSON list a piece at a time: as one text, a large one would take several times its size in memory and
 * block the host. Throws when the file is no list.
 */
export async function readJsonList(path: string): Promise<unknown[]> {
  const pieces: unknown[][] = [];
  let rest = '';
  try {
    for await (const text of createReadStream(path, { encoding: 'utf8', highWaterMark: 1 << 15 })) {
      const end = text.lastIndexOf(RECORD_END) + RECORD_END.length;
      if (end < RECORD_END.length) {
        rest += text;
        continue;
      }
      // A zero stands in for the records on the other side of the cut.
      pieces.push(parseList(`${rest}${text.slice(0, end)}0]`).slice(pieces.length > 0 ? 1 : 0, -1));
      rest = `[0,${text.slice(end)}`;
    }
    pieces.push(parseList(rest).slice(pieces.length > 0 ? 1 : 0));
    return pieces.flat();
  } catch (error) {
    if (!(error instanceof SyntaxError)) throw error;
    // Another layout may have the same characters inside a record.
    return parseList(await readFile(path, 'utf8'));
  }
}

function parseList(text: string): unknown[] {
  const list: unknown = JSON.parse(text);
  if (!Array.isArray(list)) throw new Error('The file holds no list');
  return list;
}
