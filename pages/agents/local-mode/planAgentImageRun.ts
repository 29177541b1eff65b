import { UserRefusal } from '../../../contracts/errors/customerMessage';
import {
  type MultiImageInput,
  modelImageRequest,
  vessa35Request,
} from '../../../contracts/legacy/imageRequests';
import { hasBlankOrBackslash, hasLogin, parseWebAddress } from '../../../contracts/values/addresses';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { workspaceLabel } from '../../../contracts/values/workspaces';
import { joinPath } from '../../api/outputFolders';
import { isoNow } from '../../base/isoNow';
import type { GenerationTask, RegenerateRequest } from '../../tasks/records/GenerationTask';
import type { AgentConversation, AgentImageAction, AgentImageRun } from '../conversation/AgentConversation';

export interface RunOwner {
  accountScope: string;
  businessMode: BusinessMode;
  operator: string;
  outputDir: string;
}

function buildAgentImageSubmit(model: string, input: MultiImageInput): RegenerateRequest {
  if (model === 'image_gpt_2_5') {
    const payload = { ...vessa35Request({ ...input, workspace: 'multi_image' }) };
    return { submitMethod: 'generation-v2', payload };
  }
  return { submitMethod: 'generation', payload: modelImageRequest(model, input) };
}

function referenceUrl(id: string, { assets }: AgentConversation): string {
  const asset = assets.find((one) => one.id === id && one.kind === 'image');
  if (!asset) throw new UserRefusal(`参考图 ${id} 不在当前对话中`);
  const address = parseWebAddress(asset.url);
  if (address?.protocol !== 'https:' || hasLogin(address) || hasBlankOrBackslash(asset.url)) {
    throw new UserRefusal('参考图需要已上传的 HTTPS 地址');
  }
  return asset.url;
}

/** The unsent run for a validated action: one request, and one task record for each of its pictures. */
export function planAgentImageRun(
  id: string,
  action: AgentImageAction,
  conversation: AgentConversation,
  { accountScope, businessMode, operator, outputDir: root }: RunOwner,
): AgentImageRun {
  const { model, prompt, ratio, resolution, count } = action;
  const urls = action.asset_ids.map((assetId) => referenceUrl(assetId, conversation));
  if (!root.trim()) throw new UserRefusal('请先设置图片输出目录');
  const outputDir = joinPath(root.trim(), `Agent-${id}`);
  const createdAt = isoNow();
  const regenerateRequest = buildAgentImageSubmit(model, {
    businessMode,
    sizeTier: resolution,
    aspectRatio: ratio,
    outputCount: count,
    userRequirements: prompt,
    ...(['image_nanoBanana2_1', 'image_vessa2_5'].includes(model) && { prompt }),
    urls,
    clientRequestId: `${id}-1`,
  });
  const task = (_: unknown, index: number): GenerationTask => ({
    id: `${id}-${index + 1}`,
    storageAccountScope: accountScope,
    businessMode,
    page: 'multi_image',
    workspace: workspaceLabel('图片生成'),
    title: `Agent 图片 ${index + 1}`,
    outputCount: '1',
    status: '准备生成',
    progress: 0,
    operator,
    selectedClientModel: model,
    outputDir,
    resultIndex: index,
    generationBatchId: id,
    ...(model === 'image_gpt_2_5' && { generationRoute: 'v2' }),
    generationSubmissionState: 'unconfirmed',
    regenerateRequest,
    details: {
      agentConversationId: conversation.id,
      agentRunId: id,
      agentReferenceUrls: urls.join('\n'),
      比例: ratio,
      清晰度: resolution,
    },
    createdAt,
    updatedAt: createdAt,
  });
  const tasks = Array.from({ length: count }, task);
  return { id, conversationId: conversation.id, action, createdAt, state: 'preparing', tasks, outputDir };
}
