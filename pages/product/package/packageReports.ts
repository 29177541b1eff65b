import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { withoutFullStop } from '../../../contracts/errors/failureMessage';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { createLimiter } from '../../../contracts/values/createLimiter';
import { asPlainObject } from '../../../contracts/values/records';
import { localIsoWithOffset } from '../../../contracts/values/stamps';
import { scopedStorageKey } from '../../base/accountScope';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { readStoredJson } from '../../base/readStoredJson';
import { surroundings } from '../../base/surroundings';
import { writeIfRoom } from '../../base/writeIfRoom';
import { type GenerationTask, isCancelledUnsent } from '../../tasks/records/GenerationTask';
import { pageTasks, TASK_STORE_CHANGE_EVENT } from '../../tasks/records/generationTaskStore';
import { isAt } from '../../tasks/records/requestStage';
import {
  newPackageStep,
  type PackageStepRecord,
  packageStepResults,
  pointsSum,
  savedPathsOf,
  writePackageFiles,
} from './packageFiles';
import { PACKAGE_STEP_ORDER, type PackageStep } from './packageSteps';
import { groupByPackage, isPackageComplete, packageFolder, stepTasks } from './packageTasks';

const isOpen = (task: GenerationTask): boolean =>
  isAt(task, 'preparing', 'waiting', 'unanswered', 'running', 'saving');

function stepStatus(tasks: readonly GenerationTask[]): PackageStepRecord['status'] {
  if (tasks.every((task) => isAt(task, 'preparing'))) return 'pending';
  if (tasks.some(isOpen)) return 'running';
  const isWhole = (task: GenerationTask) =>
    isAt(task, 'saved') && savedPathsOf(task).length >= Number(task.outputCount);
  return tasks.every(isWhole) ? 'success' : 'failed';
}

/** Only for steps of the legacy models. */
function skuFacts(tasks: readonly GenerationTask[]): Partial<PackageStepRecord> {
  const { template_id, reference_mode, reference_image_urls, aspect_ratio, size_tier } = asPlainObject(
    tasks[0]?.regenerateRequest?.payload,
  );
  return {
    sku_quantities: tasks.map(({ details }) => Number(details?.skuQuantity)),
    template_id: String(template_id),
    reference_mode: String(reference_mode),
    reference_image_count: Array.isArray(reference_image_urls) ? reference_image_urls.length : 0,
    aspect_ratio: String(aspect_ratio),
    size_tier: String(size_tier),
  };
}

function stepRecord(step: PackageStep, tasks: readonly GenerationTask[]): PackageStepRecord {
  const status = stepStatus(tasks);
  const isV2 = tasks.some(({ generationRoute }) => generationRoute === 'v2');
  const timeOf = (field: 'createdAt' | 'updatedAt') => {
    const times = tasks.map((task) => Date.parse(task[field] ?? '')).filter(Number.isFinite);
    const time = field === 'createdAt' ? Math.min(...times) : Math.max(...times);
    return isV2 || times.length === 0 ? '' : localIsoWithOffset(new Date(time));
  };
  const hasEnded = status === 'success' || status === 'failed';
  return {
    ...newPackageStep(step),
    ...packageStepResults(tasks),
    status,
    started_at: timeOf('createdAt'),
    finished_at: hasEnded ? timeOf('updatedAt') : '',
    points_estimated: pointsSum(tasks.map(({ estimatedPoints }) => estimatedPoints)),
    points_actual: pointsSum(tasks.map(({ chargedPoints }) => chargedPoints)),
    error:
      status === 'failed'
        ? tasks.map((task) => withoutFullStop(task.message || task.status || '')).join('；')
        : '',
    ...(status === 'success' && step === 'sku_images' && !isV2 && skuFacts(tasks)),
  };
}

const stepRecords = (tasks: readonly GenerationTask[]): PackageStepRecord[] =>
  PACKAGE_STEP_ORDER.flatMap((step) => {
    const own = stepTasks(tasks, step);
    return own.length > 0 ? stepRecord(step, own) : [];
  });

function writeReport(folder: string, tasks: readonly GenerationTask[], steps: PackageStepRecord[]) {
  const [first] = tasks.toSorted((a, b) => Date.parse(a.createdAt ?? '') - Date.parse(b.createdAt ?? ''));
  const { generationBatchId, generationRoute, details = {} } = first ?? {};
  const description = {
    workflowId: generationBatchId ?? details.packageWorkflowId ?? '',
    productName: details.packageProductName ?? '',
    createdAt: details.packageCreatedAt ?? '',
    outputDir: first ? packageFolder(first) : folder,
    productFileNames: details.packageFileName && generationRoute !== 'v2' ? [details.packageFileName] : [],
  };
  return writePackageFiles(description, steps);
}

/**
 * Writes the two files of each package from its records, and says what was done. The files of a package that is still
 * running, or that has lost a record, stay as they are.
 */
export async function rewritePackageReports(tasks: readonly GenerationTask[]): Promise<string> {
  const isCurrent = makeScopeGuard();
  const packages = groupByPackage(tasks);
  if (packages.length === 0) throw new UserRefusal('暂无可保存报告的原任务');
  if (!globalThis.orvanta) throw new UserRefusal('当前环境无法写入本地报告');
  const ordered = packages.filter(([, group]) => !group.every(isCancelledUnsent));
  const names = { open: [] as string[], incomplete: [] as string[] };
  let count = 0;
  for (const [folder, group] of ordered) {
    if (!isCurrent()) return '';
    const name = group[0]?.details?.packageProductName || folder;
    if (group.some(isOpen)) names.open.push(name);
    else if (!isPackageComplete(group)) names.incomplete.push(name);
    else {
      const { written } = await writeReport(folder, group, stepRecords(group));
      if (written.length !== 2) throw new UserRefusal('报告保存未完成，生成结果和原任务仍保留');
      count += 1;
    }
  }
  const { open, incomplete } = names;
  if (ordered.length === 0) return '已取消的请求未提交生成，无需写入素材包报告';
  if (count === 0 && incomplete.length === 0) throw new UserRefusal('部分子任务仍在处理中，报告稍后更新');
  if (count === 0 && open.length === 0)
    throw new UserRefusal('原商品子任务记录不完整，不能覆盖已有报告；生成结果未删除');
  return [
    `已按 ${count} 个商品的实际任务和保存结果更新报告`,
    ...(open.length > 0 ? [`仍在处理中，稍后更新：${open.join('、')}`] : []),
    ...(incomplete.length > 0 ? [`子任务记录不完整，保留原报告：${incomplete.join('、')}`] : []),
  ].join('；');
}

const REPORTED_KEY = 'orvx.package.reported.v1';
const MOST_PACKAGES = 200;

/**
 * Keeps the files of the legacy models' packages up to date, also when the recovery ends a request. `onWrite` gets the
 * failure, or null once the files are written after all. Returns the function that stops it.
 */
export function keepLegacyReports(
  businessMode: BusinessMode,
  onWrite: (failure: unknown) => void,
): () => void {
  const key = scopedStorageKey(REPORTED_KEY);
  const read = () => Object.entries(asPlainObject(readStoredJson(key)));
  // What each folder's files say: one that the user has removed isn't made again after a restart.
  const reported = new Map(read());
  const inTurn = createLimiter(1);
  let isQueued = false;

  async function update(): Promise<void> {
    isQueued = false;
    let failure: unknown = null;
    for (const [folder, group] of groupByPackage(pageTasks('product_package', businessMode))) {
      // Without its folder a package can't have a report.
      const hasFolder = group.some(({ outputDir }) => outputDir);
      const isOwn = hasFolder && group.every(({ generationRoute }) => generationRoute !== 'v2');
      if (!isOwn || !isPackageComplete(group)) continue;
      const steps = stepRecords(group);
      const state = JSON.stringify(steps.map(({ type, status, files }) => [type, status, files.length]));
      if (reported.get(folder) === state) continue;
      try {
        await writeReport(folder, group, steps);
      } catch (error) {
        // The next change of a task tries again, and the next start.
        failure = error;
        continue;
      }
      reported.set(folder, state);
      const newest = [...new Map([...read(), ...reported])].slice(-MOST_PACKAGES);
      writeIfRoom(key, JSON.stringify(Object.fromEntries(newest)));
    }
    onWrite(failure);
  }
  const onChange = () => {
    if (isQueued) return;
    isQueued = true;
    void inTurn(update);
  };
  const { events } = surroundings;
  events.addEventListener(TASK_STORE_CHANGE_EVENT, onChange);
  onChange();
  return () => events.removeEventListener(TASK_STORE_CHANGE_EVENT, onChange);
}
