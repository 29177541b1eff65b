import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { buildGenerationV2Body } from '../../../contracts/generation-v2/buildGenerationV2Body';
import { buildDetailMotherPrompt } from '../../../contracts/legacy/collagePrompts';
import { wireBusinessMode } from '../../../contracts/values/businessMode';
import { fileBaseName } from '../../../contracts/values/safeFilePart';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { outputFolderRefusal } from '../../api/outputFolders';
import { accountScopeOf } from '../../base/accountScope';
import { isoNow } from '../../base/isoNow';
import { makeClientRequestId } from '../../base/requestIds';
import type { PendingImageRequest } from '../../tasks/generation-v2/PendingImageRequest';
import type { RunnerCapability } from '../../tasks/generation-v2/RunnerCapability';
import type { PrepareResult } from '../../tasks/generation-v2/settleImageRequest';
import { sliceMotherImage } from '../../tasks/saving/sliceResults';
import type { BatchForm } from './BatchForm';
import { batchTaskLabel } from './BatchKind';
import type { BatchDraft } from './batchDraft';
import { createLineUploads } from './createLineUploads';
import { lineKey } from './lineKey';
import { type BatchLine, planBatchLines } from './planBatchLines';

/** The pixel size of the chosen collage, or why Vessa 3.5 can't make it. */
export function motherImageChoice(capability: RunnerCapability, { imageRatio, imageResolution }: BatchDraft) {
  const tier = capability.resolutionOptions.find(({ value }) => value === imageResolution);
  if (!tier || tier.disabled) return { size: '', blockMessage: tier?.disabledReason || capability.message };
  const size = tier.aspectRatioSizes[imageRatio] ?? '';
  return { size, blockMessage: size ? '' : '当前母图清晰度不支持此比例，请重新选择比例。' };
}

export const motherImageKeys = (form: BatchForm): string[] =>
  planBatchLines(form, []).map((line) => lineKey(form, line));

/** Uploads the materials and makes one unsent request for each photo. Templates don't apply to Vessa 3.5. */
export async function buildDetailGpt25Lines(
  api: ApiClient,
  session: AccountSession,
  form: BatchForm,
  capability: RunnerCapability,
): Promise<{ groupId: string; lines: BatchLine[]; requests: PendingImageRequest[] }> {
  const { businessMode, draft } = form;
  const { imageRatio: ratio, imageResolution: resolution } = draft;
  const outputDir = draft.outputDir.trim();
  const { size, blockMessage } = motherImageChoice(capability, draft);
  if (!session.access_token) throw new UserRefusal('请先登录后再生成');
  if (blockMessage) throw new UserRefusal(blockMessage);
  if (form.files.length === 0) throw new UserRefusal('请先上传商品图');
  const folderRefusal = outputDir ? outputFolderRefusal(outputDir) : '请先选择输出目录';
  if (folderRefusal) throw new UserRefusal(folderRefusal);

  const lines = planBatchLines(form, []);
  const groupId = makeClientRequestId('batch-detail-gpt25', session);
  const workspace = batchTaskLabel('detail', businessMode);
  const upload = createLineUploads(api, { main: 'product', model: 'reference', scene: 'reference' });
  const build = async (line: BatchLine, index: number): Promise<PendingImageRequest> => {
    const { main, model, scene } = await upload(line);
    const id = `${groupId}-${index}`;
    const productHint = fileBaseName(line.file.name);
    const now = isoNow();
    const fields = {
      model: 'image_gpt_2_5',
      business_mode: wireBusinessMode(businessMode),
      workspace: 'detail',
      task_type: 'detail_collage',
      client_request_id: id,
      prompt: buildDetailMotherPrompt({ productHint, detailCount: 9, outputRatio: ratio }),
      output_count: 1,
      aspect_ratio: ratio,
      aspectRatio: size,
      resolution,
      image_refs: [main, ...model, ...scene].map((url) => ({ role: 'reference_image', url })),
      params: {
        client_result_flow: 'collage_then_client_slice',
        slice_cols: 3,
        slice_rows: 3,
        display_output_count: 9,
        tile_ratio: ratio,
      },
    };
    return {
      id,
      storageAccountScope: accountScopeOf(session),
      businessMode,
      page: 'batch',
      workspace,
      title: `${workspace} / ${productHint}`,
      outputCount: '9',
      status: '准备生成',
      progress: 0,
      operator: session.actor_user_name || '当前用户',
      outputDir,
      selectedClientModel: 'image_gpt_2_5',
      generationRoute: 'v2',
      generationBatchId: groupId,
      generationSubmissionState: 'unconfirmed',
      resultIndex: 0,
      clientResultFlow: 'collage_then_client_slice',
      targetOutputSize: size,
      details: {
        模型: 'Vessa3.5',
        母图尺寸: size,
        输出比例: ratio,
        分辨率: resolution,
        pictureKey: lineKey(form, line),
      },
      regenerateRequest: {
        submitMethod: 'generation-v2',
        payload: { ...buildGenerationV2Body(fields, 'quote') },
      },
      createdAt: now,
      updatedAt: now,
    };
  };
  return { groupId, lines, requests: await Promise.all(lines.map(build)) };
}

export const prepareDetailCollage: PrepareResult = async (task, receipt) => {
  if (task.regenerateRequest.submitMethod !== 'generation-v2') {
    throw new UserRefusal('详情页任务参数不完整，请联系支持');
  }
  return sliceMotherImage(task, receipt, {
    grids: [{ rows: 3, cols: 3 }],
    otherGrid: '详情页切片参数不完整，请联系支持',
    missingTiles: '详情页母图尚未切成 9 张，请重试保存原结果，无需重新生成',
  });
};
