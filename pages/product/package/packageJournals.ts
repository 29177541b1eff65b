import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { currentAccountScope } from '../../base/accountScope';
import {
  mergePendingImageRequests,
  readPendingImageRequests,
  removePendingImageRequests,
} from '../../tasks/generation-v2/imageJournal';
import type { ImageWorkflow } from '../../tasks/generation-v2/imageWorkflows';
import type { PendingImageRequest } from '../../tasks/generation-v2/PendingImageRequest';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { storedTask } from '../../tasks/records/generationTaskStore';
import { PACKAGE_STEP_ORDER, PACKAGE_STEP_WORKSPACES, type PackageStep } from './packageSteps';
import { isOfStep, packageMemberIds } from './packageTasks';

/** Each step has a runner and a journal of its own. */
export const packageWorkflow = (step: PackageStep): ImageWorkflow => ({
  page: 'product_package',
  workspace: PACKAGE_STEP_WORKSPACES[step],
});

export const readPackageJournals = (businessMode: BusinessMode): PendingImageRequest[] =>
  PACKAGE_STEP_ORDER.flatMap((step) =>
    readPendingImageRequests(businessMode, currentAccountScope(), packageWorkflow(step)),
  );

/** Stores all requests of a run or none: a part of them would block the same run, unseen by its runners. */
export function storePackageChildren(
  businessMode: BusinessMode,
  children: readonly PendingImageRequest[],
): void {
  const scope = currentAccountScope();
  const written: PackageStep[] = [];
  try {
    for (const step of PACKAGE_STEP_ORDER) {
      const own = children.filter(isOfStep(step));
      if (own.length === 0) continue;
      mergePendingImageRequests(businessMode, own, scope, packageWorkflow(step));
      written.push(step);
    }
  } catch (cause) {
    const ids = children.map(({ id }) => id);
    for (const step of written) {
      removePendingImageRequests(businessMode, ids, 'cancel-unconfirmed', scope, packageWorkflow(step));
    }
    throw new UserRefusal('整包原请求未完整保存，尚未提交生成', { cause });
  }
}

/** Whether every request of the priced packages is accepted already, or priced exactly as it is stored. */
export function isPackageQuoteSetComplete(
  quoted: readonly GenerationTask[],
  journal: readonly GenerationTask[],
): boolean {
  const batches = new Set(quoted.map(({ generationBatchId }) => generationBatchId));
  const open = journal.filter(({ generationBatchId }) => batches.has(generationBatchId));
  const isPriced = ({ id, generationSubmissionState, regenerateRequest }: GenerationTask) =>
    generationSubmissionState !== 'unknown' &&
    JSON.stringify(quoted.find((task) => task.id === id)?.regenerateRequest) ===
      JSON.stringify(regenerateRequest);
  const packageOf = ({ generationBatchId, details }: GenerationTask) =>
    [generationBatchId, details?.packageRootDir, details?.packageTaskIds].join('\n');
  const hasAllMembers = (task: GenerationTask) => {
    const ids = packageMemberIds(task);
    const members = ids.map((id) => open.find((entry) => entry.id === id) ?? acceptedTask(id));
    return (
      ids.includes(task.id) && members.every((member) => member && packageOf(member) === packageOf(task))
    );
  };
  return (
    quoted.length > 0 && open.every((entry) => entry.taskId || isPriced(entry)) && quoted.every(hasAllMembers)
  );
}

function acceptedTask(id: string): GenerationTask | undefined {
  const task = storedTask(id);
  return task?.taskId ? task : undefined;
}
