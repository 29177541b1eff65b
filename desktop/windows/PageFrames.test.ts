/*
 * Checks the order in which `PageFrames` takes in a frame-tree reply and a navigation event that
 * reach it in the same chunk.
 */
import { PassThrough } from 'node:stream';
import { expect, test } from 'vitest';
import { ProtocolConnection } from '../chromium/ProtocolConnection';
import { PageFrames } from './PageFrames';

test('a document that arrives together with the reply about its predecessor counts', async () => {
  const [fromBrowser, toBrowser] = [new PassThrough(), new PassThrough()];
  const session = new ProtocolConnection(fromBrowser, toBrowser).session('page');
  const frames = new PageFrames(session);
  const begun = frames.begin(session);
  // The constructor has sent a request too, so the frame-tree request is found by its method.
  const sent = String(toBrowser.read())
    .split('\0')
    .filter(Boolean)
    .map((text) => JSON.parse(text));
  const { id } = sent.find(({ method }) => method === 'Page.getFrameTree');
  const reply = { id, sessionId: 'page', result: { frameTree: { frame: { id: 'top', url: '' } } } };
  const frame = { id: 'top', url: 'https://app.test/' };
  const event = { method: 'Page.frameNavigated', sessionId: 'page', params: { frame } };
  // The event fills in the address first, and the tree's older, empty one must not replace it.
  fromBrowser.write(`${JSON.stringify(reply)}\0${JSON.stringify(event)}\0`);
  await begun;
  expect(frames.top?.address).toBe('https://app.test/');
});
