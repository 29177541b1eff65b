import { twoDigits } from '../../../contracts/values/twoDigits';
import type { AskedPicture } from '../../forms/batch/PictureBatch';
import { type CardStep, cardState } from '../../tasks/cards/cardState';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import type { MessageReason, Tone } from '../../ui/Tone';
import { type BatchForm, batchFileKey, usesVessa35 } from './BatchForm';
import type { KeyedLine } from './batchLineRequest';
import { type BatchLine, planBatchLines, scriptPlan } from './planBatchLines';

export interface BatchRow {
  id: string;
  name: string;
  status: string;
  tone: Tone;
  progress: number;
  ruleText: string;
  /** Why the line failed or waits. */
  note?: string;
  /** Of the note. */
  reason?: MessageReason;
  /** Only lines of the form have files. */
  line?: BatchLine;
}

/** The steps before the service has a line; all other words are those of the cards. */
const ROW_WORDS: { readonly [status: string]: string } = {
  等待创建: '等待创建',
  上传素材: '上传中',
  创建任务: '创建任务',
};

const VESSA_35_RULE = '一张母图分成 9 张';

function statusText(task: GenerationTask, step: CardStep, word: string): string {
  const paths = task.details?.已保存路径?.split('\n') ?? [];
  const saved = paths.filter(Boolean).length;
  if (saved > 0 && step === 'done') return `已保存 ${saved} 个结果`;
  if (saved > 0 && step === 'unsaved') return `保存失败 ${saved}/${paths.length}`;
  return ROW_WORDS[task.status ?? ''] ?? word;
}

/** `line` is the form's, when it still has it. */
export function batchRowOfTask(task: GenerationTask, line?: BatchLine, state = cardState(task)): BatchRow {
  const { step, word, tone, message, reason } = state;
  const note = ['running', 'saving', 'done'].includes(step) ? '' : message;
  const isV2 = task.generationRoute === 'v2';
  const storedRule = note ? '' : message;
  return {
    id: task.id,
    name: line?.name || task.title || task.taskId || task.id,
    status: statusText(task, step, word),
    tone,
    progress: step === 'done' ? 100 : Math.round(Math.min(100, Math.max(0, Number(task.progress) || 0))),
    ruleText: isV2 ? VESSA_35_RULE : (line?.ruleText ?? storedRule),
    note,
    reason,
    line,
  };
}

/** The lines of the form with what became of them. */
export const orderedRows = (form: BatchForm, lines: readonly AskedPicture<KeyedLine>[]): BatchRow[] =>
  lines.map(({ source: { line, place }, task, state }) => {
    if (task) return batchRowOfTask(task, line, state);
    const ruleText = usesVessa35(form) ? VESSA_35_RULE : line.ruleText;
    return {
      id: String(place),
      name: line.name,
      status: '等待创建',
      tone: 'neutral',
      progress: 0,
      ruleText,
      line,
    };
  });

/** What the table shows before a run. */
export function previewRows(form: BatchForm, templateCount: number): BatchRow[] {
  const templateRule = templateCount > 0 ? `已选模板 ${templateCount} 个` : '内置规则';
  const ruleText = usesVessa35(form) ? VESSA_35_RULE : templateRule;
  const idle = { tone: 'neutral', progress: 0, ruleText } as const;
  if (form.kind === 'video') {
    return scriptPlan(form).map(({ name, text, line }) => ({
      ...idle,
      id: name,
      name,
      status: text.trim() ? '等待创建' : '待填写脚本',
      ruleText: text.trim() ? '已填写脚本' : '视频脚本文案',
      line,
    }));
  }
  if (form.files.length === 0) {
    const names = [1, 2, 3].map((number) => `商品 ${twoDigits(number)}`);
    return names.map((name) => ({ ...idle, id: name, name, status: '等待导入' }));
  }
  return planBatchLines(form, []).map((line, index) => ({
    ...idle,
    id: batchFileKey(line.file, index),
    name: line.name,
    status: '等待创建',
    line,
  }));
}
