import type { CanvasBox } from '../../../contracts/canvas/CanvasDocument';
import { SECOND_US } from '../ExportPlan';

/** In fractions of the frame. */
export type CropRect = CanvasBox;

export interface EditorClip {
  id: string;
  name: string;
  sourceInUs: number;
  sourceOutUs: number;
  playbackRate?: number;
  poster?: string | null;
}

export interface EditorTrack {
  id: string;
  type: 'video' | 'audio';
  clips: EditorClip[];
}

/** What the user edits. Every clip refers to the one source video. */
export interface Edit {
  tracks: EditorTrack[];
  sourceInUs: number;
  sourceOutUs: number;
  crop: CropRect;
}

export interface EditorProject extends Edit {
  projectId: string;
  updatedAt: number;
}

export interface RetakeRange {
  startUs: number;
  endUs: number;
}

export const playingLengthUs = ({
  sourceInUs,
  sourceOutUs,
  playbackRate = 1,
}: Omit<EditorClip, 'id' | 'name'>) => Math.round((sourceOutUs - sourceInUs) / playbackRate);

export const totalLengthUs = (clips: readonly Parameters<typeof playingLengthUs>[0][]): number =>
  clips.reduce((sum, clip) => sum + playingLengthUs(clip), 0);

export const secondsText = (microseconds: number): string =>
  (Math.max(0, microseconds) / SECOND_US).toFixed(1);
