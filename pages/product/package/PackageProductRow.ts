import { type GenerationTask, isCancelledUnsent, isUnsaved } from '../../tasks/records/GenerationTask';
import { recordMessage } from '../../tasks/records/recordMessage';
import { isAt } from '../../tasks/records/requestStage';
import { submissionStatusLabel } from '../../tasks/records/taskDisplay';
import type { MessageReason } from '../../ui/Tone';
import { type PackageForm, productDisplayName, selectedSteps } from './PackageForm';
import { packageStepResults } from './packageFiles';
import { PACKAGE_STEP_ORDER, type PackageStep } from './packageSteps';
import { groupByPackage, isOfStep } from './packageTasks';

export interface PackageCell {
  readonly state:
    | 'waiting'
    | 'uploading'
    | 'unsent'
    | 'generating'
    | 'recovering'
    | 'saving'
    | 'done'
    | 'unsaved'
    | 'failed'
    | 'cancelled';
  readonly detail: string;
  /** Of the detail. */
  readonly reason?: MessageReason;
}

/** One row of the progress matrix. A step that is off has no cell. */
export interface PackageProductRow {
  readonly id: string;
  readonly name: string;
  readonly fileName: string;
  readonly outputDir: string;
  readonly cells: Readonly<Partial<Record<PackageStep, PackageCell>>>;
}

export const initialPackageRows = (form: PackageForm): PackageProductRow[] =>
  form.products.map((product) => ({
    id: product.id,
    name: productDisplayName(product),
    fileName: product.file.name,
    outputDir: '',
    cells: Object.fromEntries(selectedSteps(form).map((step) => [step, { state: 'waiting', detail: '' }])),
  }));

function storedState(tasks: readonly GenerationTask[]): PackageCell['state'] {
  const withoutId = tasks.filter(({ taskId }) => !taskId);
  if (tasks.every(isCancelledUnsent)) return 'cancelled';
  if (tasks.every((task) => isAt(task, 'saved'))) return 'done';
  if (tasks.some(isUnsaved)) return 'unsaved';
  if (tasks.some((task) => isAt(task, 'failed', 'cancelled'))) {
    return 'failed';
  }
  if (withoutId.some(({ generationSubmissionState }) => generationSubmissionState === 'unknown'))
    return 'recovering';
  return withoutId.length > 0 ? 'unsent' : 'generating';
}

function storedCell(tasks: readonly GenerationTask[]): PackageCell {
  const state = storedState(tasks);
  if (state === 'done') return { state, detail: `已保存 ${packageStepResults(tasks).files.length} 个文件` };
  const details = tasks.map((task) =>
    isCancelledUnsent(task)
      ? '已取消未提交的请求'
      : recordMessage(task).text || submissionStatusLabel(task.status || ''),
  );
  const isShort = tasks.some((task) => recordMessage(task).reason === 'points');
  return { state, detail: [...new Set(details)].join('；'), reason: isShort ? 'points' : undefined };
}

/** The packages of Vessa 3.5, newest run first. Rows keep their place while their records change. */
export function storedPackageRows(tasks: readonly GenerationTask[]): PackageProductRow[] {
  const runTime = ({ details }: GenerationTask) => Date.parse(details?.packageCreatedAt ?? '') || 0;
  const ordered = tasks.toSorted(
    (a, b) => runTime(b) - runTime(a) || a.id.localeCompare(b.id, 'en', { numeric: true }),
  );
  return groupByPackage(ordered).map(([folder, group]) => {
    const cells = PACKAGE_STEP_ORDER.flatMap((step) => {
      const own = group.filter(isOfStep(step));
      return own.length > 0 ? [[step, storedCell(own)]] : [];
    });
    const name = group[0]?.details?.packageProductName || '商品';
    return { id: folder, name, fileName: '原任务记录', outputDir: folder, cells: Object.fromEntries(cells) };
  });
}
