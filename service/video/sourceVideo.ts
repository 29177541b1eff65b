import type { SignedInCall } from '../http/Call';
import { Refusal } from '../http/refusals';
import { checkReferences } from '../state/checkReferences';
import type { OwedFile } from '../state/Files';
import { ffmpeg, MEDIA_ONLY, type MediaFacts, MP4, probeMedia } from './ffmpeg';

export interface SourceVideo extends MediaFacts {
  path: string;
}

/** A video that this account uploaded or was given. The practice service fetches nothing from elsewhere. */
export async function readSourceVideo(
  { state, account }: SignedInCall,
  address: string,
): Promise<SourceVideo> {
  checkReferences(state, account, address);
  const path = await state.files.pathOf(address);
  if (!path) throw new Refusal('assetUnknown', 'not a file of this service');
  const facts = await probeMedia(path).catch(() => null);
  if (!facts?.width || !facts.seconds) throw new Refusal('unsupportedFormat', 'not a video');
  return { path, ...facts };
}

/** The source, passed through a video filter of FFmpeg. */
export const filteredVideo = ({ path }: SourceVideo, filter: string): OwedFile => ({
  name: 'video.mp4',
  // H.264 needs even sides.
  write: (target) =>
    ffmpeg([...MEDIA_ONLY, '-i', path, '-vf', `${filter},crop=trunc(iw/2)*2:trunc(ih/2)*2`, ...MP4, target]),
});

/** The source's sound through an audio filter, as MP3; silence when it has none. */
export function filteredSound(
  { path, hasSound, seconds }: SourceVideo,
  name: string,
  filter: string,
): OwedFile {
  const input = hasSound ? [...MEDIA_ONLY, '-i', path] : ['-f', 'lavfi', '-i', 'anullsrc'];
  return {
    name: `${name}.mp3`,
    write: (target) => ffmpeg([...input, '-vn', '-af', filter, '-t', String(seconds), '-b:a', '48k', target]),
  };
}
