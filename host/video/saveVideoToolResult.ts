import type { SavedMedia, VideoToolResultRequest } from '../../contracts/bridge/videoChannels';
import { parseWebAddress } from '../../contracts/values/addresses';
import type { HostContext } from '../bridge/HostContext';
import { PublicAssetError } from '../cloud/PublicAssetError';
import { chooseSavePath } from './chooseSavePath';
import { downloadFailureText, downloadOver } from './downloadMedia';
import { identifyAudioResult, identifyVideoResult } from './identifyMedia';

/** Asks where to save a video or sound result and downloads it there. Never rejects. */
export async function saveVideoToolResult(
  host: HostContext,
  request: VideoToolResultRequest,
): Promise<SavedMedia> {
  try {
    if (!parseWebAddress(request?.url)) throw new PublicAssetError('invalid_url');
    const isAudio = request.kind !== 'video';
    const path = await chooseSavePath(host, request.fileName, isAudio ? 'audio' : 'video');
    if (!path) return { ok: false, canceled: true, path: '', error: '' };
    await downloadOver(
      host,
      { url: request.url, identify: isAudio ? identifyAudioResult : identifyVideoResult },
      path,
    );
    return { ok: true, canceled: false, path, error: '' };
  } catch (error) {
    return { ok: false, canceled: false, path: '', error: downloadFailureText(error) };
  }
}
