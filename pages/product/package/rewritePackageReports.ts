import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { isSent } from '../../tasks/generation-v2/PendingImageRequest';
import {
  type GenerationTask,
  isCancelledUnsent,
  isUnsaved,
  isUnsettled,
} from '../../tasks/records/GenerationTask';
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
import { groupByPackage, isOfStep, packageMemberIds } from './packageTasks';

/** The records of a package in the order of their member list. Throws unless they are exactly its members. */
function completeMembers(group: readonly GenerationTask[]): GenerationTask[] {
  const [first] = group;
  const ids = first ? packageMemberIds(first) : [];
  const members = ids.flatMap((id) => group.find((task) => task.id === id) ?? []);
  const isShared = group.every(({ details }) => details?.packageTaskIds === first?.details?.packageTaskIds);
  if (!isShared || ids.length !== group.length || members.length !== ids.length) {
    throw new UserRefusal('原商品子任务记录不完整，不能覆盖已有报告；生成结果未删除');
  }
  return members;
}

/** A request that left its journal without being accepted has ended too. One that is still being saved has not. */
const hasEnded = (task: GenerationTask, journal: readonly GenerationTask[]): boolean =>
  isSent(task)
    ? Boolean(task.generationTerminalReceipt) && (!isUnsettled(task) || isUnsaved(task))
    : !journal.some(({ id }) => id === task.id);

function stepRecord(step: PackageStep, tasks: readonly GenerationTask[]): PackageStepRecord {
  const isSuccess = tasks.every(
    (task) => isAt(task, 'saved') && savedPathsOf(task).length === Number(task.outputCount),
  );
  return {
    ...newPackageStep(step),
    ...packageStepResults(tasks),
    status: isSuccess ? 'success' : 'failed',
    points_estimated: pointsSum(tasks.map(({ estimatedPoints }) => estimatedPoints)),
    points_actual: pointsSum(tasks.map(({ chargedPoints }) => chargedPoints)),
    error: isSuccess ? '' : tasks.map(({ message, status }) => message || status).join('；'),
  };
}

/**
 * Writes the two files of each Vessa 3.5 package from its records, and says what was done. It stops at the first
 * package that is incomplete or still running, whose files stay as they are.
 */
export async function rewritePackageReports(
  tasks: readonly GenerationTask[],
  journal: readonly GenerationTask[],
): Promise<string> {
  const isCurrent = makeScopeGuard();
  const groups = groupByPackage(tasks);
  if (groups.length === 0) throw new UserRefusal('暂无可保存报告的原任务');
  if (!globalThis.orvanta) throw new UserRefusal('当前环境无法写入本地报告');
  let count = 0;
  for (const [outputDir, group] of groups) {
    if (!isCurrent()) return '';
    const members = completeMembers(group);
    if (members.every(isCancelledUnsent)) continue;
    if (!members.every((task) => hasEnded(task, journal)))
      throw new UserRefusal('部分子任务仍在处理中，报告稍后更新');
    const steps = PACKAGE_STEP_ORDER.filter((step) => members.some(isOfStep(step)));
    const { generationBatchId: workflowId = '', details = {} } = members[0] ?? {};
    const { packageProductName: productName = '', packageCreatedAt: createdAt = '' } = details;
    const { written } = await writePackageFiles(
      { workflowId, productName, createdAt, outputDir, productFileNames: [] },
      steps.map((step) => stepRecord(step, members.filter(isOfStep(step)))),
    );
    if (written.length !== 2) throw new UserRefusal('报告保存未完成，生成结果和原任务仍保留');
    count += 1;
  }
  return count > 0
    ? `已按 ${count} 个商品的实际任务和保存结果更新报告`
    : '已取消的请求未提交生成，无需写入素材包报告';
}
