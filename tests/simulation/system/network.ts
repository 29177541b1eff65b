import { machine } from './machine';

/** Replaces `request` of `undici`, with which the host downloads files. */
export async function request(url: URL, { signal }: { signal: AbortSignal }) {
  const { status, headers, bytes } = await machine.download(url, signal);
  const body = Object.assign([bytes], { on: () => ({ destroy() {} }) });
  return { statusCode: status, headers, body };
}
