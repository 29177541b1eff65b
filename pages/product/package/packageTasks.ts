import { imageModelDisplayName } from '../../../contracts/values/imageModels';
import { isSameJson } from '../../../contracts/values/records';
import { workspaceLabel } from '../../../contracts/values/workspaces';
import { joinPath } from '../../api/outputFolders';
import { isoNow } from '../../base/isoNow';
import { cardState } from '../../tasks/cards/cardState';
import { byAge } from '../../tasks/records/byAge';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { isAt, REPEATING, stageOf } from '../../tasks/records/requestStage';
import type { PackageOrder } from './PackageForm';
import type { PackagePicture } from './packagePictures';
import {
  PACKAGE_FILE_NAMES,
  PACKAGE_GRID_SIDES,
  PACKAGE_STEP_FOLDERS,
  PACKAGE_STEP_ORDER,
  type PackageStep,
  packageOutputCount,
} from './packageSteps';

/** What the requests of one product share. */
export interface PackagePlace {
  /** Of the press. */
  batchId: string;
  createdAt: string;
  /** The product's folder. */
  folder: string;
  /** The requests for the product's pictures: those of the press, and of earlier ones what still counts. */
  memberIds: readonly string[];
}

/** The record of one request. */
export function packageTask(
  order: PackageOrder,
  { item, place, name, step, quantity, key }: PackagePicture,
  id: string,
  { batchId, createdAt, folder, memberIds }: PackagePlace,
): GenerationTask {
  const { model, resolution, ratio } = order[step];
  const isV2 = order.engine === 'image_gpt_2_5';
  const now = isoNow();
  const fileName = [PACKAGE_FILE_NAMES[step], ...(quantity ? [`${quantity}件`] : [])].join('_');
  return {
    id,
    businessMode: order.businessMode,
    page: 'product_package',
    workspace: workspaceLabel('商品素材包'),
    title: [name, PACKAGE_STEP_FOLDERS[step], ...(quantity ? [`${quantity} 件装`] : [])].join(' · '),
    outputCount: String(packageOutputCount(step)),
    status: '上传商品图',
    progress: 15,
    message: '正在上传商品图',
    operator: order.operator,
    outputDir: `${folder.replace(/[\\/]$/, '')}/${PACKAGE_STEP_FOLDERS[step]}`,
    selectedClientModel: isV2 ? 'image_gpt_2_5' : model,
    clientResultFlow: PACKAGE_GRID_SIDES[step] ? 'collage_then_client_slice' : 'single_output',
    resultFiles: { baseName: `${order.businessMode}_package_${fileName}` },
    details: {
      ...(isV2 ? { model: 'Vessa3.5', resolution, ratio } : { 模型: imageModelDisplayName(model) }),
      比例: ratio,
      packageProductId: item.id,
      packageProductName: name,
      packageRootDir: folder,
      packageStep: step,
      packageCreatedAt: createdAt,
      packageTaskIds: JSON.stringify(memberIds),
      packagePlace: String(place),
      packageFileName: item.file.name,
      ...(!isV2 && { packageWorkflowId: batchId }),
      ...(quantity && { skuQuantity: String(quantity) }),
      pictureKey: key,
    },
    createdAt: now,
    updatedAt: now,
  };
}

/** The ids that a record lists for its package; none when the list is unreadable. */
function memberIdsOf({ details }: GenerationTask): string[] {
  try {
    const ids: unknown = JSON.parse(details?.packageTaskIds ?? '[]');
    return Array.isArray(ids) ? ids.map(String) : [];
  } catch {
    return [];
  }
}

/** Whether the task list still has every request that counted for the package at its last press. */
export function isPackageComplete(tasks: readonly GenerationTask[]): boolean {
  const last = tasks.filter(({ details }) => details?.packageTaskIds).sort(byAge)[0];
  const ids = last ? memberIdsOf(last) : [];
  return ids.length > 0 && ids.every((id) => tasks.some((task) => task.id === id));
}

/** The client or the service is at work on it. */
export const isUnderWay = (task: GenerationTask): boolean =>
  isAt(task, 'preparing', 'unanswered', 'running', 'saving');

/** A request gets its body once its files are uploaded. */
export const isUploading = (task: GenerationTask): boolean =>
  isAt(task, 'preparing') && !task.regenerateRequest;

/** Its reply is lost, and not just still to come. */
export const isLookedFor = (task: GenerationTask): boolean =>
  isAt(task, 'unanswered') && cardState(task).step === 'checking';

export const isOfStep = (step: PackageStep) => (task: GenerationTask) => task.details?.packageStep === step;

const partsOf = (path: string): string[] => path.split(/[\\/]/).filter(Boolean);

/** The folder of the task's package, which keeps its name in another root. A single task can be saved outside of it. */
export function packageFolder({ outputDir = '', details }: GenerationTask): string {
  const first = details?.packageRootDir ?? '';
  const folder = outputDir.replace(/[\\/][^\\/]+$/, '');
  return partsOf(folder).at(-1) === partsOf(first).at(-1) ? folder : first;
}

/** Whether the task's package lies in this root. */
export const isWithin = (root: string, task: GenerationTask): boolean =>
  isSameJson(partsOf(packageFolder(task)).slice(0, -1), partsOf(root));

/** Where the task's files would lie if its package were in this root. */
export function folderWithin(root: string, task: GenerationTask): string {
  const step = PACKAGE_STEP_ORDER.find((each) => isOfStep(each)(task));
  const name = partsOf(task.details?.packageRootDir ?? '').at(-1) ?? '';
  return joinPath(root, name, step ? PACKAGE_STEP_FOLDERS[step] : '');
}

/** Which of several requests for one picture counts: one that is under way, else one that was saved, else the last. */
const RANKS = ['wait', 'made', 'held', 'anew'];
const rankOf = (task: GenerationTask): number => RANKS.indexOf(REPEATING[stageOf(task)]);

/** One request for each picture of the step, whatever failed before it. */
export function stepTasks(tasks: readonly GenerationTask[], step: PackageStep): GenerationTask[] {
  const counted = new Map<string, GenerationTask>();
  const newestFirst = tasks
    .filter(isOfStep(step))
    .sort((a, b) => Date.parse(b.createdAt ?? '') - Date.parse(a.createdAt ?? ''));
  for (const task of newestFirst) {
    const quantity = task.details?.skuQuantity ?? '';
    const other = counted.get(quantity);
    if (!other || rankOf(task) < rankOf(other)) counted.set(quantity, task);
  }
  return [...counted].sort(([a], [b]) => Number(a) - Number(b)).map(([, task]) => task);
}

/** The same for all steps. */
export const countedTasks = (tasks: readonly GenerationTask[]): GenerationTask[] =>
  PACKAGE_STEP_ORDER.flatMap((step) => stepTasks(tasks, step));

/** The records by package folder, in the order of their first appearance. */
export function groupByPackage(
  tasks: readonly GenerationTask[],
): [folder: string, tasks: GenerationTask[]][] {
  const groups = new Map<string, GenerationTask[]>();
  for (const task of tasks) {
    const folder = task.details?.packageRootDir;
    if (folder) groups.set(folder, [...(groups.get(folder) ?? []), task]);
  }
  return [...groups];
}
