import { bridgeEvents, channels } from '../../contracts/bridge/channels';
import type { HostContext } from '../bridge/HostContext';
import { sendEvent } from '../bridge/sendEvent';
import { handleLocalWatermarkRemove } from './handleLocalWatermarkRemove';
import { probeVideoToolFile } from './probeVideoToolFile';
import { saveHiddenWatermarkBatch } from './saveHiddenWatermarkBatch';
import { saveRemoteMedia } from './saveRemoteMedia';
import { saveVideoToolResult } from './saveVideoToolResult';

export function registerVideoChannels(host: HostContext): void {
  const { handle, handleFrom } = host;
  handle(channels.probeVideoToolFile, probeVideoToolFile);
  handle(channels.saveVideoToolResult, (request) => saveVideoToolResult(host, request));
  handle(channels.saveRemoteMedia, (request) => saveRemoteMedia(host, request));
  handle(channels.saveHiddenWatermarkBatch, (request) => saveHiddenWatermarkBatch(host, request));
  handleFrom(channels.localWatermarkRemove, ({ page }, request) =>
    handleLocalWatermarkRemove(host, request, (bytes, total) => {
      const { requestId } = request;
      if (typeof requestId === 'string')
        sendEvent(page, bridgeEvents.onLocalWatermarkProgress, { requestId, bytes, total });
    }),
  );
}
