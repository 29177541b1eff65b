import type { CanvasSize } from '../../../contracts/canvas/CanvasDocument';
import { type ExportOutput, type ExportSegment, videoBitrate } from '../ExportPlan';
import { type Edit, secondsText } from './EditorProject';

export interface ExportSettings extends Required<ExportOutput> {
  includeAudio: boolean;
}

/** Scales a larger source down to the longest side given, with even sides. */
export function outputSize({ width, height }: CanvasSize, longestSide: number): CanvasSize {
  const scale = longestSide / Math.max(width, height);
  const even = (side: number) => 2 * Math.round((side * scale) / 2);
  return scale >= 1 ? { width, height } : { width: even(width), height: even(height) };
}

export function exportSummary(settings: ExportSettings, durationUs: number): string {
  const seconds = secondsText(durationUs);
  const bytes = ((videoBitrate(settings) + (settings.includeAudio ? 192_000 : 0)) * Number(seconds)) / 8;
  const megabytes = Math.max(0.1, bytes / 1_048_576).toFixed(1);
  return `${settings.width}×${settings.height} · ${seconds}s · 约 ${megabytes} MB`;
}

/** The video clips while the timeline is shown and has any, otherwise the trimmed range. */
export function exportSegments(edit: Edit, source: CanvasSize, showsTimeline: boolean): ExportSegment[] {
  const { x, y, width, height } = edit.crop;
  const crop =
    width < 1 || height < 1
      ? {
          x: x * source.width,
          y: y * source.height,
          width: width * source.width,
          height: height * source.height,
        }
      : null;
  const clips = edit.tracks.flatMap((track) => (showsTimeline && track.type === 'video' ? track.clips : []));
  const spans = clips.length > 0 ? clips : [{ ...edit, playbackRate: 1 }];
  return spans.map(({ sourceInUs, sourceOutUs, playbackRate = 1 }) => ({
    inputIndex: 0,
    sourceInUs,
    sourceOutUs,
    playbackRate,
    crop,
  }));
}
