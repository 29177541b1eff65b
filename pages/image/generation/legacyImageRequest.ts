import {
  buildMultiImageRequest,
  type MultiImageInput,
  vessa21MultiImageRequest,
  vessa25MultiImageRequest,
} from '../../../contracts/legacy/imageRequests';
import type { PlainRecord } from '../../../contracts/values/records';
import type { ApiClient } from '../../api/ApiClient';
import type { LegacyPageRequest } from '../../tasks/legacy/legacyPageRequest';
import { defaultTexts } from '../../tasks/legacy/legacyPageTexts';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { publicTaskCode, statusProgress } from '../../tasks/records/taskDisplay';
import { partialResultText } from '../../tasks/saving/partialResultText';
import { type ImageOrder, orderInput } from './imageOrder';
import { pollProgress } from './pollProgress';

function legacyBody(model: string, input: MultiImageInput): PlainRecord {
  if (model === 'image_nanoBanana2_1') return vessa21MultiImageRequest(input);
  if (model === 'image_vessa2_5') return vessa25MultiImageRequest(input);
  const modelFamily = { image_nanoBanana2: 'nano', image_gpt: 'gpt' }[model] ?? model;
  return buildMultiImageRequest({ ...input, modelFamily });
}

/** An order of any model but Vessa 3.5, ready for `submitLegacyPageRequest`. */
export function legacyImageRequest(
  api: ApiClient,
  order: ImageOrder,
  task: GenerationTask,
): LegacyPageRequest {
  const { model } = order.form;
  return {
    api,
    task,
    imageAdmission: model === 'image_gpt',
    async prepare(say) {
      const input = await orderInput(api, order, task);
      const count = input.urls.length;
      const message = count > 0 ? `已上传 ${count} 张参考图` : '无参考图，直接提交任务';
      say({ status: '提交任务', progress: 40, message });
      return legacyBody(model, input);
    },
    words: {
      polled(reply, polls, kind) {
        const texts = defaultTexts.polled(reply, polls, kind);
        return { ...texts, progress: statusProgress(texts.status ?? '', pollProgress(polls)) };
      },
      reconnecting: (failures, budget) => ({ ...defaultTexts.reconnecting(failures, budget), progress: 55 }),
      interrupted: (message) => ({ status: '等待恢复', progress: 55, message }),
      saved({ complete, savedCount }) {
        const partial = complete && partialResultText(task, savedCount);
        return partial ? { status: '部分完成', message: `${partial}，已自动保存` } : {};
      },
      accepted: (taskId) => ({
        status: '生成中',
        progress: 55,
        message: `${publicTaskCode(taskId)}，正在等待生成`,
      }),
      saving: (count) => ({
        status: '保存中',
        progress: 95,
        message: `已显示 ${count} 张图片，正在并行保存`,
      }),
    },
  };
}
