// Starts the packaged client on Windows and leaves no console window open. `Orvanta.cmd` and links both run it.
//
// It takes two steps. A detached process outlives the launcher's console but has none of its own, so each console
// program that it started would open a window. The detached step therefore starts the host with a hidden console,
// which the host's child processes inherit, and waits: Node.js ends attached children together with their parent.
import { spawn } from 'node:child_process';
import { fileURLToPath } from 'node:url';

const launcher = fileURLToPath(import.meta.url);
const argv = process.argv.slice(2);

if (process.env.DESKTOP_LAUNCHER_STEP === 'detached') {
  const host = fileURLToPath(new URL('../host/main.js', import.meta.url));
  const env = {
    // The host sets this for itself too (`host/main.ts`), but on Windows it counts only from the start of a process.
    UV_THREADPOOL_SIZE: '8',
    ...process.env,
    DESKTOP_LAUNCHER: launcher,
    // Without the step, so that a link which the host opens starts from the beginning.
    DESKTOP_LAUNCHER_STEP: undefined,
  };
  // Virus scanners and company networks check HTTPS with certificates that only Windows trusts.
  spawn(process.execPath, ['--use-system-ca', host, ...argv], { env, stdio: 'ignore', windowsHide: true });
} else {
  const env = { ...process.env, DESKTOP_LAUNCHER_STEP: 'detached' };
  spawn(process.execPath, [launcher, ...argv], { env, stdio: 'ignore', detached: true }).unref();
}
