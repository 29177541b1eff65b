/*
 * Drives `DeepLinkDelivery` with whole links and compares what the window's page was sent, so
 * parsing and delivery are tested together. The window is supplied through a function, which lets
 * a test begin without one and add it later. The last test covers finding a link among
 * command-line arguments.
 */
import { expect, it } from 'vitest';
import { testWindow } from '../../bridge/testing/testDesktop';
import { DeepLinkDelivery } from './DeepLinkDelivery';
import { protocolUrlFromArgv } from './deepLinks';

// A null event means that the link must be refused and nothing sent. In a query both `%20` and `+`
// decode to a space, so `138%200013+8000` arrives as `138 0013 8000`, while a phone of two spaces
// is trimmed to nothing and refused.
it.each([
  ['orvx://account/register-success?phone=138%200013+8000', 'register-success', { phone: '138 0013 8000' }],
  ['orvx://account/register-success?phone=%20%20', null, null],
  ['orvx://account/register-success', null, null],
  ['orvx://Account/register-success?phone=1', null, null],
  ['orvx://account/register-success/?phone=1', null, null],
  [
    'orvx://account/password-success?scene=change_password',
    'password-success',
    { scene: 'change_password', phone: '' },
  ],
  ['orvx://account/password-success?phone=1', null, null],
  ['orvx://navigate/any/path?page=video_tools', 'navigate-page', { page: 'video_tools' }],
  ['https://navigate?page=video_tools', null, null],
  ['orvx://', null, null],
])('%s', (link, event, payload) => {
  const window = testWindow();
  const recognised = new DeepLinkDelivery(() => window).handleProtocolUrl(link);
  expect(recognised).toBe(event !== null);
  expect(window.page.sent).toEqual(event ? [{ event, payload }] : []);
});

it('holds the newest link of each kind until a page has loaded', () => {
  let window: ReturnType<typeof testWindow> | null = null;
  const links = new DeepLinkDelivery(() => window);
  links.handleProtocolUrl('orvx://navigate?page=home');
  links.handleProtocolUrl('orvx://account/register-success?phone=1');
  links.handleProtocolUrl('orvx://navigate?page=canvas');
  // Without a window this must keep what is held; the flush after the window appears sends it, and
  // the third finds nothing left.
  links.flush();
  window = testWindow();
  links.flush();
  links.flush();
  expect(window.page.sent).toEqual([
    { event: 'register-success', payload: { phone: '1' } },
    { event: 'navigate-page', payload: { page: 'canvas' } },
  ]);
});

it('brings the window to the front for a page, not for an account notice', async () => {
  const window = testWindow();
  window.state.minimized = true;
  const links = new DeepLinkDelivery(() => window);
  links.handleProtocolUrl('orvx://account/register-success?phone=1');
  // `handleProtocolUrl` doesn't wait for the window to come forward, so the test lets pending
  // promises finish before it looks at the steps.
  await new Promise(setImmediate);
  expect(window.steps).toEqual([]);
  links.handleProtocolUrl('orvx://navigate?page=home');
  await new Promise(setImmediate);
  expect(window.steps).toEqual(['restore', 'focus']);
});

it('takes the first link of the command line and lower-cases its scheme', () => {
  const argv = ['/usr/bin/orvanta', '--flag', 'ORVX://navigate?page=a', 'orvx://navigate?page=b', 'orvx://c'];
  expect(protocolUrlFromArgv(argv)).toBe('orvx://navigate?page=b');
  expect(protocolUrlFromArgv(argv.slice(0, 3))).toBe('');
});
