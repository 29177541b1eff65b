import { channels } from '../../contracts/bridge/channels';
import type { HostContext } from '../bridge/HostContext';
import { bridgeState } from './bridge/bridgeServer';
import { setHotCollectorLogin } from './collectorSession';
import { exportContent, exportDownload } from './exportFiles';
import { handleHotCollectorLocalRequest } from './handleHotCollectorLocalRequest';

export function registerHotCollectorChannels(host: HostContext): void {
  const { handle, handleFrom } = host;

  handleFrom(channels.setHotCollectorBridgeSession, (sender, session) => {
    if (!host.isTrusted(sender)) return { ok: false, code: 'UNTRUSTED_SENDER' };
    setHotCollectorLogin(host, session?.accessToken);
    return { ok: true };
  });
  host.onDocumentChanged(() => setHotCollectorLogin(host, ''));

  handle(channels.hotCollectorBridgeStatus, () => bridgeState(host));
  handle(channels.hotCollectorLocalRequest, (request) => handleHotCollectorLocalRequest(host, request));
  handle(channels.hotCollectorExportContent, (request) => exportContent(host, request));
  handle(channels.hotCollectorExport, (request) => exportDownload(host, request));
}
