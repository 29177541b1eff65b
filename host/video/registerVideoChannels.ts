/*
 * Connects the page's video channels to the functions that do the work, handing them the host
 * where they need it. Project saving and merging reject on failure, so their errors are turned
 * into failed results here. The watermark channel also sends progress events while its request is
 * still running.
 */
import { bridgeEvents, channels } from '../../contracts/bridge/channels';
import type { HostContext } from '../bridge/HostContext';
import { sendEvent } from '../bridge/sendEvent';
import { maskedMessage } from '../cloud/maskedMessage';
import { handleLocalWatermarkRemove } from './handleLocalWatermarkRemove';
import { mergeDirectorVideos } from './mergeDirectorVideos';
import { probeVideoToolFile } from './probeVideoToolFile';
import { saveDirectorProject } from './saveDirectorProject';
import { saveHiddenWatermarkBatch } from './saveHiddenWatermarkBatch';
import { saveRemoteMedia } from './saveRemoteMedia';
import { saveVideoToolResult } from './saveVideoToolResult';

export function registerVideoChannels(host: HostContext): void {
  const { handle, handleFrom } = host;
  // Its rejection is passed on as it is, because the message is a code that the page puts into
  // words.
  handle(channels.probeVideoToolFile, probeVideoToolFile);
  handle(channels.saveVideoToolResult, (request) => saveVideoToolResult(host, request));
  handle(channels.saveRemoteMedia, (request) => saveRemoteMedia(host, request));
  handle(channels.saveHiddenWatermarkBatch, (request) => saveHiddenWatermarkBatch(host, request));
  handle(channels.saveDirectorProject, (request) =>
    saveDirectorProject(host, request ?? {}).catch((error) => ({
      ok: false,
      projectDir: '',
      projectJsonPath: '',
      folders: {},
      error: maskedMessage(error, '项目保存失败'),
    })),
  );
  // A missing request becomes an empty one, so the page gets the message about having no videos
  // instead of a type error.
  handle(channels.mergeDirectorVideos, (request) =>
    mergeDirectorVideos(host, request ?? {}).catch((error) => ({
      ok: false,
      outputPath: '',
      outputDir: '',
      probes: [],
      error: maskedMessage(error, '视频合并失败'),
    })),
  );
  // `handleFrom` also gives the page that asked, so progress goes to that page.
  handleFrom(channels.localWatermarkRemove, ({ page }, request) =>
    handleLocalWatermarkRemove(host, request, (bytes, total) => {
      // The page matches events to its request by this id. Without a text id the download still
      // runs, but no progress is sent.
      const { requestId } = request;
      if (typeof requestId === 'string')
        sendEvent(page, bridgeEvents.onLocalWatermarkProgress, { requestId, bytes, total });
    }),
  );
}
