import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { GenerationTask } from '../records/GenerationTask';
import { pageHistory } from '../records/generationTaskStore';
import { withRound } from '../records/pictureState';
import { repeatsUnanswered, unansweredFor } from '../records/unansweredRequests';
import { draftHasSentRequest, pendingTasksForDraft } from './generationDraftKey';
import type { ImageRequestList } from './ImageRequestList';
import { isSent, isUnsent, type PendingImageRequest } from './PendingImageRequest';
import { allRequests, notUnderWay } from './planOrder';
import { unansweredImageRequests } from './unansweredImageRequests';
import type { QuoteOptions } from './WorkflowState';

/**
 * Makes new requests: uploads what they need, and gives each its id. With `asked`, it makes one for each key that it is
 * given, and no other.
 */
export type BuildRequests = (keys: readonly string[]) => Promise<PendingImageRequest[]>;

export const singlePictureKey = ({ details }: GenerationTask): string =>
  details?.ecommerceRegenerationKey ?? '';

/**
 * Refuses a form whose earlier request may still be running, and pictures that an unanswered request asks for. Call it
 * as soon as the user clicks: an answer that comes a moment later doesn't turn an impatient click into a new order.
 */
export function assertNotSent(list: ImageRequestList, { draftKey, pictureKeys = [] }: QuoteOptions): void {
  const isSentDraft = draftKey && draftHasSentRequest(list.read(), draftKey);
  if (
    isSentDraft ||
    repeatsUnanswered(pictureKeys, unansweredImageRequests(list.businessMode, list.workflow))
  )
    throw new UserRefusal('这份任务正在处理，结果会自动更新');
}

const historyOf = ({ workflow, businessMode }: ImageRequestList) => pageHistory(workflow.page, businessMode);

/** Leaves out what can't be ordered now, since it is being made. Refuses the press when that is everything. */
export function pressedPictures(
  list: ImageRequestList,
  asked: readonly string[],
  allowsAnother = false,
): string[] {
  const [journal, history] = [list.read(), historyOf(list)];
  const wanted = allowsAnother
    ? asked.filter((key) => !unansweredFor([key], allRequests(journal, history)))
    : notUnderWay(asked, journal, history);
  if (wanted.length === 0) throw new UserRefusal('这份任务正在处理，结果会自动更新');
  return wanted;
}

/** One request for each picture: the one that an earlier press left unsent, else a new one. */
export async function choosePictureRequests(
  list: ImageRequestList,
  build: BuildRequests,
  keys: readonly string[],
  outputDir = '',
): Promise<PendingImageRequest[]> {
  const keyOf = ({ details }: GenerationTask) => details?.pictureKey ?? '';
  const unsent = list.read().filter(isUnsent);
  const prepared = keys.flatMap((key) => unsent.find((entry) => key !== '' && keyOf(entry) === key) ?? []);
  const missing = keys.filter((key) => !prepared.some((entry) => keyOf(entry) === key));
  const built = missing.length > 0 ? await build(missing) : [];
  if (!built.every((entry) => keyOf(entry) !== '' && missing.includes(keyOf(entry)))) {
    throw new UserRefusal('生成参数已变化，尚未提交；请重新点击生成');
  }
  const history = historyOf(list);
  const requests = [
    ...prepared.map((entry) => (outputDir ? { ...entry, outputDir } : entry)),
    ...built.map((entry) => withRound(entry, history)),
  ];
  assertFolders(requests);
  return requests;
}

function assertFolders(requests: readonly PendingImageRequest[]): void {
  if (requests.some(({ outputDir }) => !outputDir?.trim())) throw new UserRefusal('请先选择保存目录');
}

/** The requests for a click: the form's earlier unsent requests, else new ones. */
export async function chooseFormRequests(
  list: ImageRequestList,
  build: BuildRequests,
  draftKey?: string,
): Promise<PendingImageRequest[]> {
  const stored = list.workflow.page === 'outfit_batch' ? [] : list.read();
  const unsent = stored.filter((entry) => isUnsent(entry) && !singlePictureKey(entry));
  const earlier = draftKey ? pendingTasksForDraft(unsent, draftKey) : unsent;
  const requests = earlier.length > 0 ? earlier : await build([]);
  if (draftKey && pendingTasksForDraft(requests, draftKey).length < requests.length) {
    throw new UserRefusal('生成参数已变化，尚未提交；请重新点击生成');
  }
  assertFolders(requests);
  return requests;
}

/** An outfit or pose batch is always new: its unsent predecessors are continued or cancelled by the page. */
export async function buildBatchRequests(
  list: ImageRequestList,
  build: BuildRequests,
  batchId?: string,
): Promise<PendingImageRequest[]> {
  const isPose = list.workflow.page === 'pose_generation';
  if (!batchId || !(isPose || list.workflow.page === 'outfit_batch')) throw new UserRefusal('生成批次无效');
  const requests = await build([]);
  const isOfBatch = ({ generationBatchId, details }: GenerationTask) =>
    generationBatchId === batchId && (!isPose || details?.generationDraftKey === batchId);
  if (!requests.every(isOfBatch)) throw new UserRefusal('原请求批次不一致，本批未提交');
  return requests;
}

/** The unsent request for one picture of an image set, else a new one. */
export async function chooseSingleRequest(
  list: ImageRequestList,
  build: BuildRequests,
  key: string,
): Promise<PendingImageRequest[]> {
  if (list.workflow.page !== 'ecommerce_set_designer') throw new UserRefusal('当前工作流不支持独立单张请求');
  const isOwn = (entry: GenerationTask) => singlePictureKey(entry) === key;
  const earlier = list.read().filter(isOwn);
  if (earlier.some(isSent)) throw new UserRefusal('这张图片仍有处理中任务，系统会继续查询原请求');
  const unsent = earlier.filter(isUnsent);
  const requests = unsent.length > 0 ? unsent : await build([]);
  if (requests.length !== 1 || !requests.every(isOwn)) {
    throw new UserRefusal('单张任务归属不一致，本次未提交');
  }
  return requests;
}
