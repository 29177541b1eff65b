/*
 * Serves stored files by id and name, with support for resuming or seeking by byte range. sendFile
 * looks up the file, lets readRange interpret the header, and streams the bytes through the
 * scenarios that apply. It writes the reply itself and returns alreadySent.
 */
import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import type { Readable } from 'node:stream';
import { alreadySent, type Call, type Route } from '../http/Call';
import { Refusal } from '../http/refusals';
import { fileTypeOf } from '../state/fileTypes';

export const fileRoutes: Route[] = [
  {
    method: 'GET',
    path: '/files/:id/:name',
    form: 'bare',
    open: true,
    kind: (state, { id = '' }) => (state.files.isResult(id) ? 'result' : undefined),
    handle: sendFile,
  },
];

/** Sends a stored file, whole or the asked range. */
async function sendFile({ state, params, request, reply, scenarios }: Call): Promise<typeof alreadySent> {
  const { id = '', name = '' } = params;
  const path = await state.files.read(id, name);
  if (!path) throw new Refusal('noSuchRoute', 'no such file');
  const { size } = await stat(path);
  reply
    .header('content-type', fileTypeOf(name) ?? 'application/octet-stream')
    .header('accept-ranges', 'bytes');

  const range = readRange(request.headers.range, size);
  if (range === 'outside') {
    reply.code(416).header('content-range', `bytes */${size}`).send();
    return alreadySent;
  }
  // Both ends are inclusive, hence the + 1 in the lengths below.
  const { from, to } = range ?? { from: 0, to: size - 1 };
  if (range) reply.code(206).header('content-range', `bytes ${from}-${to}/${size}`);
  reply.header('content-length', String(to - from + 1));
  // An empty file has to = -1, which is no valid end for a stream, so it is opened without a
  // range.
  let bytes: Readable = createReadStream(path, size ? { start: from, end: to } : {});
  // Each scenario gets the stream left by the one before, and may replace it.
  for (const { scenario } of scenarios) bytes = scenario.bytes?.(bytes, to - from + 1) ?? bytes;
  reply.send(bytes);
  return alreadySent;
}

/** One range of bytes; several ranges, or a header that can't be read, give the whole file. */
function readRange(
  header: string | undefined,
  size: number,
): { from: number; to: number } | 'outside' | null {
  // For 1000 bytes, "bytes=900-" gives 900 to 999 and "bytes=-200" gives 800 to 999. An end past
  // the file is cut to 999, but "bytes=1000-" starts beyond it and is outside.
  const [, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/.exec(header ?? '') ?? [];
  if (!first && !last) return null;
  const from = first ? Number(first) : Math.max(0, size - Number(last));
  const to = first && last ? Math.min(Number(last), size - 1) : size - 1;
  return from > to ? 'outside' : { from, to };
}
