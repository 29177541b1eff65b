import type { ApiClient } from '../../api/ApiClient';
import { uploadFiles } from '../../api/uploads/uploads';
import type { LegacyPageRequest } from '../../tasks/legacy/legacyPageRequest';
import { defaultTexts } from '../../tasks/legacy/legacyPageTexts';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { publicTaskCode, statusProgress } from '../../tasks/records/taskDisplay';
import { partialResultText } from '../../tasks/saving/partialResultText';
import type { ImageOrder } from './imageOrder';
import { imageFiles, imageRequest } from './imageRequest';
import { pollProgress } from './pollProgress';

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
      const urls = await uploadFiles(api, imageFiles(order), 'product');
      const count = urls.length;
      const message = count > 0 ? `已上传 ${count} 张参考图` : '无参考图，直接提交任务';
      say({ status: '提交任务', progress: 40, message });
      return imageRequest(order, task.businessMode, task.id, urls).payload;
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
