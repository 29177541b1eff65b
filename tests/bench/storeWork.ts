/*
 * Signs in through the page's own API client, writes the tasks to the page's store, then creates
 * the templates at the service and copies its list into the page's template store. The tasks are
 * written only locally, while the templates go to both sides.
 */
import { workspaceLabel } from '../../contracts/values/workspaces';
import { createApiClient, publicApi } from '../../pages/api/ApiClient';
import { getDeviceId } from '../../pages/api/rememberedLogin';
import { beginAccountScope } from '../../pages/base/accountScope';
import type { GenerationTask } from '../../pages/tasks/records/GenerationTask';
import { writeGenerationTasks } from '../../pages/tasks/records/generationTaskStore';
import { writeSavedTemplates } from '../../pages/templates/store/templateStore';
import { listedTemplates } from '../../pages/templates/store/templateWire';

/** Runs in the page: leaves it with a finished task for each picture, and with templates of one workspace. */
export async function storeWork(
  login: { username: string; password: string },
  previews: readonly string[],
  templateCount: number,
): Promise<void> {
  const user = await publicApi.login({ ...login, device_id: getDeviceId() });
  // Comes before both store writes, so that they happen within the scope of the user who just
  // signed in.
  beginAccountScope(user);
  const now = Date.now();
  writeGenerationTasks(
    previews.map((preview, index): GenerationTask => {
      // Tasks lie one minute apart, newest first: index 0 is dated now and index 2 two minutes
      // earlier. The step also keeps the ids distinct, since they all derive from the same `now`.
      const id = `multi-image-${now - index * 60_000}`;
      const time = new Date(now - index * 60_000).toISOString();
      const prompt = `夏日海边的保温杯，柔和的晨光，浅景深，留出右侧文案位置，第 ${index + 1} 张。`.repeat(4);
      return {
        id,
        taskId: `image_${id}`,
        businessMode: 'domestic',
        page: 'multi_image',
        workspace: workspaceLabel('图片生成'),
        title: `保温杯 ${index + 1}`,
        status: '已完成',
        progress: 100,
        message: '已保存 1 张图片',
        estimatedPoints: '3',
        chargedPoints: '3',
        outputCount: '1',
        details: { 模型: 'GPT Image 2.5', 比例: '1:1', 清晰度: '2K', 提示词: prompt },
        resultImages: [preview],
        regenerateRequest: {
          submitMethod: 'generation-v2',
          payload: { client_request_id: id, prompt, output_count: 1, resolution: '2K' },
        },
        createdAt: time,
        updatedAt: time,
      };
    }),
  );
  // The service has them already, or each sign-in would send it all those that it lacks, one after the other.
  const service = createApiClient({ accessToken: user.access_token });
  // The requests run side by side, and a single refusal rejects the whole call before the page's
  // templates are written.
  await Promise.all(
    Array.from({ length: templateCount }, (_, index) =>
      service.createTemplate({
        client_template_id: `template-${index}`,
        business_mode: 'domestic',
        name: `海报模板 ${index + 1}`,
        group: 'main',
        workspace: '海报生成',
        payload: { prompt: '夏日海边的保温杯，柔和的晨光，浅景深，留出右侧文案位置。'.repeat(4) },
      }),
    ),
  );
  // Stores what the service lists rather than what was sent, so both sides agree. Waiting for
  // `mirrored` keeps the caller from going on before that promise settles.
  await writeSavedTemplates(listedTemplates(await service.listTemplates())).mirrored;
}
