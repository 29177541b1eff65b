import type { Tone } from '../../ui/Tone';

const PHASES = {
  idle: ['待提交', 'neutral'],
  submitting: ['提交中', 'working'],
  analyzing: ['分析中', 'working'],
  analysis_failed: ['分析失败', 'error'],
  analysis_success: ['分析成功', 'success'],
  generating: ['生成中', 'working'],
  partial_success: ['部分成功', 'warning'],
  generation_failed: ['生成失败', 'error'],
  save_failed: ['保存失败', 'error'],
  all_success: ['成功', 'success'],
} as const satisfies Record<string, readonly [string, Tone]>;

export type DesignerPhase = keyof typeof PHASES;

export const designerStatusLabel = (phase: DesignerPhase): string => PHASES[phase][0];
export const designerStatusTone = (phase: DesignerPhase): Tone => PHASES[phase][1];

/** At least in part. */
export const hasSucceeded = (phase: DesignerPhase): boolean => phase.endsWith('_success');
