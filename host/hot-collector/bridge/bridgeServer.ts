/*
 * Runs the HTTP server that browser extensions talk to, one per host, reachable only from this
 * computer. Starting stores an entry in `bridges` first and then listens; the outcome, success or
 * error, is written to that entry, from which `bridgeState` answers at any time.
 */
import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { HotCollectorBridgeState } from '../../../contracts/bridge/hotCollectorChannels';
import type { HostContext } from '../../bridge/HostContext';
import { errorCode } from '../../files/errorCode';
import { handleHotCollectorBridge } from './handleHotCollectorBridge';

const hotCollectorBridgeHost = '127.0.0.1';
const hotCollectorBridgePort = 8792;
const START_FAILED = '爆款采集插件桥接启动失败';

const bridges = new WeakMap<HostContext, { server: Server; port: number; error: string }>();

export function bridgeState(host: HostContext): HotCollectorBridgeState {
  // Before the start there is no entry, so the state shows the default port, not running and
  // without an error.
  const { server, port = hotCollectorBridgePort, error = '' } = bridges.get(host) ?? {};
  const address = `http://${hotCollectorBridgeHost}:${port}`;
  return { running: server?.listening ?? false, host: hotCollectorBridgeHost, port, address, error };
}

/** Tries once per run. A failure is reported by `bridgeState`. */
export async function startHotCollectorBridge(
  host: HostContext,
  port = hotCollectorBridgePort,
): Promise<void> {
  // The entry stays after a failed start too, so a second call does nothing.
  if (bridges.has(host)) return;
  const server = createServer((request, response) => void handleHotCollectorBridge(host, request, response));
  const bridge = { server, port, error: '' };
  bridges.set(host, bridge);
  // Must be attached before `listen`: an error event without a listener would be thrown.
  server.on('error', (error) => {
    // Windows refuses access to the ports that it reserves for itself.
    const isTaken = ['EADDRINUSE', 'EACCES'].includes(errorCode(error));
    bridge.error = isTaken ? `端口 ${port} 已被占用，${START_FAILED}` : START_FAILED;
  });
  // `close` only stops new connections; open ones would otherwise hold the server.
  host.desktop.process.beforeQuit(() => server.close().closeAllConnections());
  server.listen(port, hotCollectorBridgeHost);
  await once(server, 'listening').then(
    () => {
      // Port 0 lets the system choose, so the real port is read back. A failed start is ignored
      // here because the error listener has recorded it.
      bridge.port = (server.address() as AddressInfo).port;
    },
    () => {},
  );
}
