import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { fileBaseName, safeFolderName } from '../../../contracts/values/safeFilePart';
import { twoDigits } from '../../../contracts/values/twoDigits';
import type { AccountSession } from '../../api/AccountSession';
import { joinPath } from '../../api/outputFolders';
import { isoNow } from '../../base/isoNow';
import { makeClientRequestId } from '../../base/requestIds';
import type { BatchRoutes } from '../../forms/batch/PictureBatch';
import { prepareEach } from '../../tasks/generation-v2/newImageRequest';
import type { PendingImageRequest } from '../../tasks/generation-v2/PendingImageRequest';
import { ANY_FILE } from '../../tasks/records/requestKey';
import { type BuyerShowBatchForm, buyerShowRowKey, type RowState } from './BuyerShowRow';
import { type BuyerShowTaskInput, buildBuyerShowTask } from './buyerShowTask';
import { type UploadApi, uploadBuyerShowPhotos } from './uploadBuyerShowPhotos';

/** How many rows upload their photos at a time. */
const CONCURRENCY = 4;

/** How the rows of a form are sent. Once `isWanted` is false, nothing more is uploaded, and nothing is sent. */
export const buyerShowRowRoutes = (
  api: UploadApi,
  session: Pick<AccountSession, 'actor_user_name'>,
  form: BuyerShowBatchForm,
  isWanted: () => boolean,
): BatchRoutes<RowState> => ({
  // The page has only Vessa 3.5.
  legacy: async () => [],
  v2(rows, say) {
    say({ text: '正在处理，每行单独保存四张买家秀', tone: 'working', isAnnounced: true });
    return prepareRows(api, session, form, rows, isWanted);
  },
});

function prepareRows(
  api: UploadApi,
  session: Pick<AccountSession, 'actor_user_name'>,
  { options, businessMode }: BuyerShowBatchForm,
  rows: readonly RowState[],
  isWanted: () => boolean,
): Promise<PendingImageRequest[]> {
  const batchId = makeClientRequestId(`${businessMode}-buyer-batch`);
  const stamp = isoNow().replace(/\D/g, '').slice(0, 14);
  const batchFolder = `buyer_show_batch_${stamp}_${batchId.slice(-8)}`;
  const assertWanted = () => {
    if (!isWanted()) throw new UserRefusal('原操作已停止');
  };

  function taskOf(
    { row, category, scene }: RowState,
    index: number,
    id: string,
    urls: Pick<BuyerShowTaskInput, 'productUrl' | 'referenceUrl'>,
  ): PendingImageRequest {
    const name = safeFolderName(row.productName.trim() || fileBaseName(row.productFile.name), '商品');
    const task = buildBuyerShowTask({
      ...options,
      ...urls,
      id,
      batchId,
      rowId: row.id,
      page: 'buyer_show_batch',
      businessMode,
      session,
      outputDir: joinPath(options.outputDir.trim(), batchFolder),
      subDir: `${twoDigits(index + 1)}_${name}`,
      productName: row.productName,
      category,
      scene,
    });
    const pictureKey = buyerShowRowKey(row, options, businessMode);
    return { ...task, details: { ...task.details, pictureKey } };
  }
  function newTask(state: RowState, index: number) {
    const id = makeClientRequestId(`${businessMode}-buyer-row`);
    const task = taskOf(state, index, id, { productUrl: ANY_FILE });
    // There is no request before the photos are uploaded.
    const { regenerateRequest, generationSubmissionState, ...card } = task;
    return card;
  }
  return prepareEach(
    rows,
    CONCURRENCY,
    newTask,
    async ({ id }, state, index) => {
      assertWanted();
      const incomplete = '素材上传未完成，此行尚未提交';
      const urls = await uploadBuyerShowPhotos(api, state.row, { assertWanted, incomplete });
      return taskOf(state, index, id, urls);
    },
    isWanted,
  ).catch((error) => {
    // The rows say why.
    throw isWanted() ? new UserRefusal('素材准备未完成，请检查失败行后重试') : error;
  });
}
