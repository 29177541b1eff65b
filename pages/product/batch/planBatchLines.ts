import { twoDigits } from '../../../contracts/values/twoDigits';
import type { SavedTemplate } from '../../templates/store/SavedTemplate';
import { auxiliaryFiles, type BatchForm, type ExactMatchBinding, noBinding } from './BatchForm';
import type { BatchDraft } from './batchDraft';

/** One planned request. Its number is its position in the plan, from 0. */
export interface BatchLine extends ExactMatchBinding {
  name: string;
  script: string;
  file: File;
  template?: SavedTemplate;
  ruleText: string;
}

export const scriptSlots = ({ videoTaskCount, videoScripts }: BatchDraft) =>
  Array.from({ length: videoTaskCount }, (_, index) => ({
    name: `视频任务 ${twoDigits(index + 1)}`,
    text: videoScripts[index] ?? '',
  }));

/** Detail: every photo under every template. Video: every filled script, with the reference images in rotation. */
export function planBatchLines(form: BatchForm, templates: readonly SavedTemplate[]): BatchLine[] {
  const { files } = form;
  if (form.kind === 'video') {
    return scriptSlots(form.draft)
      .filter(({ text }) => text.trim())
      .flatMap(({ name, text }, index) => {
        const file = files[index % files.length];
        return file ? { ...noBinding, name, script: text.trim(), file, ruleText: '视频脚本文案' } : [];
      });
  }
  return files.flatMap((file, index) =>
    (templates.length > 0 ? templates : [undefined]).map((template) => ({
      ...auxiliaryFiles(form, file, index),
      name: file.name || `商品 ${twoDigits(index + 1)}`,
      script: '',
      file,
      template,
      ruleText: template?.name ?? '内置规则',
    })),
  );
}
