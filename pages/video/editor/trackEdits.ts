import { surroundings } from '../../base/surroundings';
import type { EditorClip, EditorTrack, RetakeRange } from './EditorProject';

/** Puts any number of clips in the place of one. */
export const replaceClip = (tracks: EditorTrack[], clipId: string, clips: EditorClip[]): EditorTrack[] =>
  tracks.map((track) => ({
    ...track,
    clips: track.clips.flatMap((clip) => (clip.id === clipId ? clips : clip)),
  }));

export function splitClip(clip: EditorClip): EditorClip[] {
  const middle = Math.round((clip.sourceInUs + clip.sourceOutUs) / 2);
  return [
    { ...clip, id: `${clip.id}-a`, sourceOutUs: middle },
    { ...clip, id: `${clip.id}-b`, sourceInUs: middle },
  ];
}

export const newAudioTrack = (): EditorTrack => ({
  id: `audio-${surroundings.now().toString(36)}`,
  type: 'audio',
  clips: [],
});

export function replaceRetakeRange(tracks: EditorTrack[], { startUs, endUs }: RetakeRange): EditorTrack[] {
  function replace(clip: EditorClip): EditorClip[] {
    const { id, name, sourceInUs, sourceOutUs } = clip;
    if (sourceInUs >= endUs || sourceOutUs <= startUs) return [clip];
    const retake = { id: `${id}-retake-${surroundings.now().toString(36)}`, name: `${name}（重拍）` };
    return [
      ...(sourceInUs < startUs ? [{ ...clip, id: `${id}-pre`, sourceOutUs: startUs }] : []),
      { ...clip, ...retake, sourceInUs: 0, sourceOutUs: endUs - startUs },
      ...(sourceOutUs > endUs ? [{ ...clip, id: `${id}-post`, sourceInUs: endUs }] : []),
    ];
  }
  return tracks.map((track) =>
    track.type === 'video' ? { ...track, clips: track.clips.flatMap(replace) } : track,
  );
}
