/*
 * Checks which pages and frames `TrustedSender` accepts, and that its listeners hear of document
 * changes. Each case starts from a fresh in-memory window registered with a new instance. It then
 * swaps the page's top frame or raises notices and asks again, which works because trust is
 * computed anew on every check.
 */
import { expect, it, vi } from 'vitest';
import { testWindow } from './testing/testDesktop';
import { TrustedSender } from './trustedSender';

const start = 'http://orvanta.localhost/';

function registered() {
  const window = testWindow();
  const trusted = new TrustedSender();
  trusted.registerPlatformMainWindow(window, start);
  return { window, trusted };
}

// Only the fragment is ignored in the comparison; a query or another path counts as another
// document. The empty address can't be parsed, so it matches nothing.
it.each([
  [start, true],
  [`${start}#part`, true],
  [`${start}?query`, false],
  [`${start}other`, false],
  ['https://example.com/', false],
  ['', false],
])('a main window that shows %s is trusted: %s', (address, expected) => {
  const { window, trusted } = registered();
  window.page.topFrame = { address };
  expect(trusted.isTrustedPlatformMainSender(window.page)).toBe(expected);
});

it('trusts the top frame only, of the newest main window only, and nothing after a crash', () => {
  const { window, trusted } = registered();
  const frame = { address: start };
  window.page.topFrame = frame;
  expect(trusted.isTrustedPlatformMainEvent({ page: window.page, frame, window })).toBe(true);
  // Same page and same address, but a different frame object, so the identity comparison is what
  // refuses it.
  const inner = { page: window.page, frame: { address: start }, window };
  expect(trusted.isTrustedPlatformMainEvent(inner)).toBe(false);

  const next = testWindow();
  expect(trusted.isTrustedPlatformMainSender(next.page)).toBe(false);
  trusted.registerPlatformMainWindow(next, start);
  expect(trusted.isTrustedPlatformMainSender(next.page)).toBe(true);
  // The first window is still open here; it loses trust because the newer registration replaced
  // its own.
  expect(trusted.isTrustedPlatformMainSender(window.page)).toBe(false);

  next.page.topFrame = null;
  expect(trusted.isTrustedPlatformMainSender(next.page)).toBe(false);
});

it('notifies every listener of a document change, even when one throws', async () => {
  const { window, trusted } = registered();
  // The throwing listener is reported through `console.error`; the mock keeps that out of the test
  // output.
  const failed = vi.spyOn(console, 'error').mockReturnValue();
  const released = vi.fn();
  trusted.onDocumentChanged(() => {
    throw new Error('no session');
  });
  trusted.onDocumentChanged(released);
  const notices = ['navigation-started', 'in-page-navigation', 'crashed', 'destroyed'];
  for (const notice of notices) window.page.notify(notice);
  expect(released).toHaveBeenCalledTimes(notices.length);
  await window.close();
  // Four notices plus one call from closing make five. The test window's `close` runs its
  // `onClosed` listeners without raising 'destroyed', so closing counts once.
  expect(released).toHaveBeenCalledTimes(notices.length + 1);
  expect(released).toHaveBeenLastCalledWith(window.page);
  expect(trusted.isTrustedPlatformMainSender(window.page)).toBe(false);
  failed.mockRestore();
});
