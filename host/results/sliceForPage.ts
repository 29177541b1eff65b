import type {
  SliceGeneratedImageRequest,
  SliceGeneratedImageResult,
} from '../../contracts/bridge/resultChannels';
import type { HostContext } from '../bridge/HostContext';
import { failureText } from '../cloud/failureText';
import { logLocalStep } from '../cloud/logLocalStep';
import { maskedMessage } from '../cloud/maskedMessage';
import { limitFolderSoon } from '../files/limitFolder';
import { tilesFolder } from './removeTiles';
import { sliceGeneratedImage } from './sliceGeneratedImage';

/** Those of some hundred collages: up to two gigabytes. They go once they are saved, so few collages wait here. */
const mostTiles = 600;

/** Cuts a collage. On failure it returns the reason, and the page cuts the collage itself. */
export async function sliceForPage(
  host: HostContext,
  request: SliceGeneratedImageRequest,
): Promise<SliceGeneratedImageResult> {
  const started = performance.now();
  const log = (ok: boolean, response: object) =>
    void logLocalStep(host, {
      path: 'slice-generated-image',
      ok,
      status: ok ? 200 : 0,
      statusText: ok ? 'OK' : 'slice-error',
      response: { duration_ms: Math.round(performance.now() - started), ...response },
    });
  try {
    const result = await sliceGeneratedImage(host, request);
    limitFolderSoon(tilesFolder(host), mostTiles);
    log(true, { paths: result.paths.length, timings: result.timings });
    return { ok: true, ...result };
  } catch (error) {
    log(false, { error: failureText(error) || 'slice_error' });
    const nothing = { sourcePath: '', sourcePreviewUrl: '', paths: [], previewUrls: [] };
    return { ok: false, ...nothing, error: maskedMessage(error, 'slice failed') };
  }
}
