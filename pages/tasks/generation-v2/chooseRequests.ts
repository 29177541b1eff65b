import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { GenerationTask } from '../records/GenerationTask';
import { pageHistory } from '../records/generationTaskStore';
import { withRound } from '../records/pictureState';
import { unansweredFor, waitingText } from '../records/unansweredRequests';
import type { ImageRequestList } from './ImageRequestList';
import { isUnsent, type PendingImageRequest } from './PendingImageRequest';
import { allRequests, nothingAsked, notUnderWay } from './planOrder';
import type { QuoteOptions } from './WorkflowState';

/**
 * Makes new requests: uploads what they need, and gives each its id. With `asked`, it makes one for each key that it is
 * given, and no other.
 */
export type BuildRequests = (keys: readonly string[]) => Promise<PendingImageRequest[]>;

const historyOf = ({ workflow, businessMode }: ImageRequestList) => pageHistory(workflow.page, businessMode);

/** Leaves out what can't be ordered now, since it is being made. Refuses the press when that is everything. */
export function pressedPictures(
  list: ImageRequestList,
  asked: readonly string[],
  allowsAnother = false,
): string[] {
  const [journal, history] = [list.read(), historyOf(list)];
  const underWay = '这份任务正在处理，结果会自动更新';
  if (allowsAnother) {
    const open = unansweredFor(asked, allRequests(journal, history));
    if (open) throw new UserRefusal(waitingText(open, underWay), { reason: 'repeated' });
    return [...asked];
  }
  const wanted = notUnderWay(asked, journal, history);
  if (wanted.length === 0)
    throw new UserRefusal(nothingAsked(asked, journal, history, underWay), { reason: 'repeated' });
  return wanted;
}

/** Unsent requests of earlier presses, to be saved where the form says now. */
export function movedTo(
  outputDir: QuoteOptions['outputDir'],
  unsent: readonly PendingImageRequest[],
): PendingImageRequest[] {
  const folderOf = typeof outputDir === 'function' ? outputDir : () => outputDir;
  return unsent.map((entry) => ({ ...entry, outputDir: folderOf(entry) || entry.outputDir }));
}

/** One request for each picture: the one that an earlier press left unsent, else a new one. */
export async function choosePictureRequests(
  list: ImageRequestList,
  build: BuildRequests,
  keys: readonly string[],
  outputDir?: QuoteOptions['outputDir'],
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
  const requests = [...movedTo(outputDir, prepared), ...built.map((entry) => withRound(entry, history))];
  if (requests.some(({ outputDir }) => !outputDir?.trim())) throw new UserRefusal('请先选择保存目录');
  return requests;
}

/** An outfit or pose batch is always new: its unsent predecessors are continued or cancelled by the page. */
export async function buildBatchRequests(
  list: ImageRequestList,
  build: BuildRequests,
  batchId: string,
): Promise<PendingImageRequest[]> {
  const isPose = list.workflow.page === 'pose_generation';
  if (!batchId || !(isPose || list.workflow.page === 'outfit_batch')) throw new UserRefusal('生成批次无效');
  const requests = await build([]);
  const isOfBatch = ({ generationBatchId, details }: GenerationTask) =>
    generationBatchId === batchId && (!isPose || details?.generationDraftKey === batchId);
  if (!requests.every(isOfBatch)) throw new UserRefusal('原请求批次不一致，本批未提交');
  return requests;
}
