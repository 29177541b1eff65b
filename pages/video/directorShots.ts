import { record } from '../../contracts/values/records';
import { mergedReply } from '../api/uploads/uploadFailures';

export const DEFAULT_DIRECTOR_REQUEST = {
  initialPrompt: '',
  initialImageRefs: [],
  durationSeconds: 15,
  aspectRatio: '9:16',
} as const;

interface ShotInfoField {
  key: string;
  /** The service may name the field by this Chinese label. */
  label: string;
  defaultValue: string;
}

/** Reads a shot breakdown into one text for each field of the table. */
export function shotInfoFields(reply: unknown, table: readonly ShotInfoField[]): Record<string, string> {
  const merged = mergedReply(reply);
  const source = record(merged.shot_info) ?? merged;
  const textOf = ({ key, label, defaultValue }: ShotInfoField) => {
    const value = source[key] ?? source[label];
    if (Array.isArray(value)) return value.join('\n');
    return typeof value === 'string' || typeof value === 'number' ? String(value) : defaultValue;
  };
  return Object.fromEntries(table.map((field) => [field.key, textOf(field)]));
}

const SHOT_LINES = [
  ['visual', '画面：'],
  ['camera_motion', '运动：'],
  ['product_action', '动作：'],
  ['voiceover', '旁白文案：'],
  ['subtitle', '屏幕字幕：'],
  ['music', '音乐/音效：'],
  ['video_prompt', '视频提示词：'],
] as const;

type Shot = Partial<Record<(typeof SHOT_LINES)[number][0] | 'time_range', string>>;

export function shotListText(shots: readonly Shot[]): string {
  const block = (shot: Shot, index: number) =>
    [
      `镜头${index + 1} ${shot.time_range ?? ''}`,
      ...SHOT_LINES.map(([key, label]) => label + (shot[key] ?? '')),
    ].join('\n');
  return shots.map(block).join('\n\n');
}
