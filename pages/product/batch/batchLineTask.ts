import { fileBaseName, safeFolderName } from '../../../contracts/values/safeFilePart';
import { twoDigits } from '../../../contracts/values/twoDigits';
import { isoNow } from '../../base/isoNow';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { type BatchForm, usesVessa35 } from './BatchForm';
import { batchOutputCount, batchTaskLabel } from './BatchKind';
import type { KeyedLine } from './batchLineRequest';
import { batchVideoModelLabel } from './batchVideo';
import type { BatchLine } from './planBatchLines';

function titleOf(form: BatchForm, { template, file, name }: BatchLine): string {
  const product = fileBaseName(file.name);
  if (usesVessa35(form)) return `${batchTaskLabel('detail', form.businessMode)} / ${product}`;
  return template ? `${template.name} / ${product}` : name;
}

/** A folder for each template and product; a video has one of its own. */
function filesOf({ businessMode, kind }: BatchForm, { template, folder }: BatchLine, place: number) {
  const label = batchTaskLabel(kind, businessMode);
  const parent = kind === 'video' ? '视频脚本' : safeFolderName(template?.name, label);
  return { baseName: `${businessMode}_${kind}_${twoDigits(place + 1)}`, subDirs: [parent, folder] };
}

/** The record of one line. Its id is the group's with the place. */
export function batchLineTask(
  form: BatchForm,
  { line, place, key }: KeyedLine,
  groupId: string,
  operator: string,
): GenerationTask {
  const { businessMode, kind, draft } = form;
  const now = isoNow();
  const rule = line.template ? `模板：${line.template.name}` : '内置规则';
  return {
    id: `${groupId}-${place}`,
    businessMode,
    page: 'batch',
    workspace: batchTaskLabel(kind, businessMode),
    title: titleOf(form, line),
    outputCount: batchOutputCount[kind],
    status: '等待创建',
    progress: 5,
    message: kind === 'video' ? `视频模型：${batchVideoModelLabel(draft.videoModel)}` : rule,
    operator,
    outputDir: draft.outputDir.trim(),
    ...(kind === 'detail' && { selectedClientModel: draft.imageModel }),
    resultFiles: filesOf(form, line, place),
    details: { pictureKey: key },
    createdAt: now,
    updatedAt: now,
  };
}
