import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { launchShell } from '../shell/launchShell';
import { type Comparison, inTurn } from './inTurn';

const size = 100 << 20;

/** Runs in a process of its own: sends as many bytes to each port that it hears of. */
function sendToPorts(size: number): void {
  const { connect } = process.getBuiltinModule('node:net');
  const bytes = Buffer.alloc(size);
  process.on('message', ({ port }: AddressInfo) => connect(port, '127.0.0.1').end(bytes));
  process.send?.('ready');
}

/** A `Blob` of 100 MB from a page to the host, against the same bytes over TCP between two Node.js processes. */
export async function compareTransfer(): Promise<Comparison> {
  const sender = spawn(process.execPath, ['-e', `(${sendToPorts})(${size})`], {
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
  });
  await once(sender, 'message');
  const shell = await launchShell();
  await shell.run(({ desktop }) => {
    desktop.calls.handle('size', (_sender, bytes) => (bytes as Uint8Array).byteLength);
  });
  await shell.page.evaluate(async (size) => {
    const blob = new Blob([new Uint8Array(size)]);
    // The browser takes over a new blob little by little; one that a page has kept or picked is there.
    await blob.slice(-1).arrayBuffer();
    Object.assign(globalThis, { blob });
  }, size);

  const overTcp = () =>
    new Promise<number>((resolve) => {
      const server = createServer((socket) => {
        const bytes = Buffer.allocUnsafeSlow(size);
        let length = 0;
        socket.on('data', (chunk) => {
          length += chunk.copy(bytes, length);
          if (length < size) return;
          server.close();
          resolve(performance.now() - started);
        });
      });
      let started = 0;
      server.listen(0, '127.0.0.1', () => {
        started = performance.now();
        sender.send(server.address() ?? {});
      });
    });
  const fromPage = () =>
    shell.page.evaluate(async () => {
      const { blob, shell } = globalThis as unknown as {
        blob: Blob;
        shell: { group: { size(blob: Blob): Promise<number> } };
      };
      const started = performance.now();
      if ((await shell.group.size(blob)) !== blob.size) throw new Error('Bytes were lost');
      return performance.now() - started;
    });
  try {
    return await inTurn(10, overTcp, fromPage);
  } finally {
    sender.kill();
    await shell.close();
  }
}
