// The smallest host there can be. The test that started it runs functions in it.
import { runInThisContext } from 'node:vm';
import { startDesktop } from '../../desktop/startDesktop';
import type { ShellProgram } from './launchShell';

/**
 * The settings come as JSON, which can't carry a function. `refuses` is therefore the end of an
 * address and is turned into a test here.
 */
const { options, window: windowOptions, refuses } = JSON.parse(process.env.SHELL_PROGRAM ?? '');
const desktop = await startDesktop({
  ...options,
  refuses: refuses && ((address) => address.endsWith(refuses)),
});
desktop.calls.handle('echo', (_sender, ...args) => args);
desktop.files.serveScheme('local', (address) => decodeURIComponent(address.slice('local://'.length)));
const window = await desktop.windows.create(windowOptions);
const program: ShellProgram = { desktop, window, kept: {} };
await window.page.load(options.origin);

// The code arrives as text and loses the variables around it, so `program` and `args` are all it
// is handed. Errors go back as text under the same id.
process.on('message', async ({ id, code, args }: { id: number; code: string; args: unknown[] }) => {
  try {
    process.send?.({ id, value: await runInThisContext(`(${code})`)(program, ...args) });
  } catch (error) {
    process.send?.({ id, error: String(error) });
  }
});
// Sent last, when the page has loaded and the listener for messages is in place.
process.send?.({ ready: true });
