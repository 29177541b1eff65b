import { shallow } from 'zustand/vanilla/shallow';
import { cardState } from '../../tasks/cards/cardState';
import { type GenerationTask, isCancelledUnsent } from '../../tasks/records/GenerationTask';
import { recordMessage } from '../../tasks/records/recordMessage';
import { isAt, type RequestStage } from '../../tasks/records/requestStage';
import type { MessageReason } from '../../ui/Tone';
import { type PackageForm, type PackageProductItem, productDisplayName, selectedSteps } from './PackageForm';
import { packageStepResults } from './packageFiles';
import { PACKAGE_STEP_ORDER, type PackageStep } from './packageSteps';
import { groupByPackage, isLookedFor, isUploading, packageFolder, stepTasks } from './packageTasks';

export interface PackageCell {
  readonly state:
    | 'waiting'
    | 'uploading'
    | 'submitting'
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

/** A product that has no package yet, or whose package has left the task list. */
export const previewRow = (
  form: PackageForm,
  product: PackageProductItem,
  missing: readonly PackageStep[],
): PackageProductRow => ({
  id: product.id,
  name: productDisplayName(product),
  fileName: product.file.name,
  outputDir: '',
  cells: Object.fromEntries(
    selectedSteps(form).map((step) => [
      step,
      { state: missing.includes(step) ? 'waiting' : 'done', detail: '' },
    ]),
  ),
});

const firstSentence = (text: string): string => text.replace(/。.*$/s, '');

/** The line of a state that says all; the others have a reason of their own. */
const DETAILS: Partial<Record<PackageCell['state'], string>> = {
  uploading: '正在上传商品图',
  submitting: '等待服务端受理',
  generating: '正在生成',
  saving: '正在保存本地文件',
};

/** A step ends when all its requests have ended. */
function stepState(tasks: readonly GenerationTask[]): PackageCell['state'] {
  const some = (...stages: RequestStage[]) => tasks.some((task) => isAt(task, ...stages));
  if (tasks.every(isCancelledUnsent)) return 'cancelled';
  if (tasks.every((task) => isAt(task, 'saved'))) return 'done';
  if (tasks.some(isLookedFor)) return 'recovering';
  if (some('running')) return 'generating';
  if (tasks.some(isUploading)) return 'uploading';
  if (some('unanswered')) return 'submitting';
  if (some('preparing', 'waiting')) return 'unsent';
  if (some('saving')) return 'saving';
  return some('unsaved') ? 'unsaved' : 'failed';
}

function stepCell(tasks: readonly GenerationTask[]): PackageCell {
  const state = stepState(tasks);
  if (state === 'done') return { state, detail: `已保存 ${packageStepResults(tasks).files.length} 个文件` };
  const detail = DETAILS[state];
  if (detail) return { state, detail };
  const told = tasks.filter((task) => (state === 'recovering' ? isLookedFor(task) : !isAt(task, 'saved')));
  const details = told.map((task) =>
    isCancelledUnsent(task) ? '已取消未提交的请求' : cardState(task).message,
  );
  const isShort = tasks.some((task) => recordMessage(task).reason === 'points');
  return {
    state,
    detail: [...new Set(details.map(firstSentence))].filter(Boolean).join('；'),
    reason: isShort ? 'points' : undefined,
  };
}

/** Prepared requests wait for the user, unless they are about to be sent. */
export function asSending(row: PackageProductRow): PackageProductRow {
  const cells = Object.entries(row.cells);
  if (!cells.some(([, { state }]) => state === 'unsent')) return row;
  const sending: PackageCell = { state: 'unsent', detail: '正在准备提交' };
  return {
    ...row,
    cells: Object.fromEntries(cells.map(([step, cell]) => [step, cell.state === 'unsent' ? sending : cell])),
  };
}

interface StoredRow {
  group: readonly GenerationTask[];
  row: PackageProductRow;
  place: number;
  startedAt: number;
}

/** By the first record of the package. A change of one package leaves the rows of the others as they are. */
const knownRows = new WeakMap<GenerationTask, StoredRow>();

function storedRow(folder: string, group: readonly GenerationTask[]): StoredRow {
  const [first] = group;
  const known = first && knownRows.get(first);
  if (known && shallow(known.group, group)) return known;
  const cells = PACKAGE_STEP_ORDER.flatMap((step) => {
    const own = stepTasks(group, step);
    return own.length > 0 ? [[step, stepCell(own)]] : [];
  });
  const { packageProductName, packageFileName, packagePlace } = first?.details ?? {};
  const started = group.map(({ details }) => Date.parse(details?.packageCreatedAt ?? '') || 0);
  const row = {
    id: folder,
    name: packageProductName || '商品',
    fileName: packageFileName || '原任务记录',
    outputDir: first ? packageFolder(first) : folder,
    cells: Object.fromEntries(cells),
  };
  const stored = { group, row, place: Number(packagePlace) || 0, startedAt: Math.min(...started) };
  if (first) knownRows.set(first, stored);
  return stored;
}

/** The packages with records, newest run first. Rows keep their place while their records change. */
export function storedPackageRows(tasks: readonly GenerationTask[]): PackageProductRow[] {
  const rows = groupByPackage(tasks).map(([folder, group]) => storedRow(folder, group));
  return rows.sort((a, b) => b.startedAt - a.startedAt || a.place - b.place).map(({ row }) => row);
}
