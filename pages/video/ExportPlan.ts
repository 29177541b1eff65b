import type { CanvasBox } from '../../contracts/canvas/CanvasDocument';

export const SECOND_US = 1_000_000;
export const DEFAULT_CRF = 23;

export interface ExportSegment {
  inputIndex: number;
  sourceInUs: number;
  sourceOutUs: number;
  playbackRate?: number;
  /** In pixels of the source. */
  crop: CanvasBox | null;
}

export interface ExportOutput {
  width: number;
  height: number;
  fps: number;
  /** Lower is better. */
  crf?: number;
}

export interface ExportPlan {
  tracks: [{ type: 'video'; segments: ExportSegment[] }];
  output: ExportOutput;
}

/** Bits a second. The encoder aims at this rate, and the size estimate relies on it. */
export const videoBitrate = ({ width, height, fps, crf = DEFAULT_CRF }: ExportOutput): number =>
  (width * height * fps * 0.07) / (crf / DEFAULT_CRF);
