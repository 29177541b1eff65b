import { expect, test } from 'vitest';
import { practicePages } from '../../../tests/practicePages';
import { resultUrlsFromResponse } from '../../api/taskReply';
import { memoryStorage } from '../../api/testing/openTestPage';
import { GenerationV2Workflow } from '../../tasks/generation-v2/GenerationV2Workflow';
import { upsertGenerationTask } from '../../tasks/records/generationTaskStore';
import { aPendingRequest } from '../../tasks/testing/aPendingRequest';
import { aTask } from '../../tasks/testing/aTask';
import { BuyerShowBatch } from './BuyerShowBatch';

const practice = practicePages();

test('photos that are added again after a restart show their sets, and no later start pays for them', async () => {
  const storage = memoryStorage();
  const openPage = () => {
    const { api, account } = practice.openPage(storage);
    const batch = new BuyerShowBatch('domestic');
    const { onEvent, onPreview } = batch;
    const page = {
      draftRevisionRef: { current: 0 },
      allTaskPreviews: true,
      // This host can't cut a collage.
      prepareResult: async (_: unknown, reply: unknown) =>
        resultUrlsFromResponse(reply).flatMap((url) => Array(4).fill(url)),
      ...{ onEvent, onPreview },
    };
    const workflow = new GenerationV2Workflow({
      apiClient: api,
      businessMode: 'domestic',
      pendingWorkflow: { page: 'buyer_show_batch', workspace: 'buyer_show' },
      page: () => page,
    });
    workflow.start();
    const leave = batch.followTasks();
    batch.changeOptions({ category: '杯子', outputDir: '/out' });
    return {
      add: (...names: string[]) =>
        batch.addRows(names.map((name) => new File([name], `${name}.png`, { type: 'image/png' }))),
      async start(kind: 'waiting' | 'failed' = 'waiting') {
        await expect.poll(() => workflow.getState().capability.available).toBe(true);
        const runner = { ...workflow, ...workflow.getState() };
        await batch.start({ apiClient: api, session: account, runner }, kind);
        return batch.getState().rows.map(({ productName, step }) => `${productName}: ${step}`);
      },
      close() {
        leave();
        workflow.stop();
      },
    };
  };

  const first = openPage();
  first.add('杯', '壶');
  expect(await first.start()).toEqual(['杯: done', '壶: done']);
  first.close();

  const second = openPage();
  second.add('杯', '盘', '壶', '盘');
  expect(await second.start()).toEqual(['杯: done', '盘: done', '壶: done', '盘: done']);
  await second.start();
  second.close();
  expect(await practice.submissions()).toMatchObject({ requests: 3 });
});

test('a row whose request the history found failed can be retried', () => {
  practice.openPage(memoryStorage());
  const batch = new BuyerShowBatch('domestic');
  const leave = batch.followTasks();
  batch.addRows([new File(['杯'], '杯.png', { type: 'image/png' })]);
  const [row] = batch.getState().rows;
  batch.editRow(row?.id ?? '', { requestId: 'cup', step: 'blocked', message: '等待恢复' });
  upsertGenerationTask(aTask({ id: 'cup', status: '失败', message: '图片没有通过审核' }));
  expect(batch.getState().rows).toMatchObject([{ step: 'failed', message: '图片没有通过审核' }]);
  leave();
});

test('a row whose request never arrived can be retried', () => {
  practice.openPage(memoryStorage());
  const batch = new BuyerShowBatch('domestic');
  batch.addRows([new File(['杯'], '杯.png', { type: 'image/png' })]);
  const [row] = batch.getState().rows;
  batch.editRow(row?.id ?? '', { requestId: 'cup', step: 'submitting' });
  const details = { legacyLookupEvidence: 'not_found' };
  const task = aPendingRequest({ id: 'cup', generationSubmissionState: 'unknown', details });
  batch.onEvent({ state: 'unknown', task, message: '服务端没有收到原请求，未扣点；可以重新生成' });
  expect(batch.getState().rows).toMatchObject([{ step: 'failed' }]);
});

test('what a refused start asked for is forgotten once the form has changed', () => {
  practice.openPage(memoryStorage());
  const batch = new BuyerShowBatch('domestic');
  batch.addRows([new File(['杯'], '杯.png', { type: 'image/png' })]);
  const [row] = batch.getState().rows;
  for (const change of [
    () => batch.changeOptions({ resolution: '2K' }),
    () => batch.editRow(row?.id ?? '', { category: '杯子' }),
  ]) {
    batch.tell('当前母图清晰度暂不可用，请重新选择', 'warning');
    change();
    expect(batch.getState().notice.text).toBe('');
  }
});

test("pictures that their folder did not take are saved into their batch's folder in the one that the form shows", () => {
  practice.openPage(memoryStorage());
  const batch = new BuyerShowBatch('domestic');
  batch.changeOptions({ outputDir: '/home/out ' });
  const task = aTask({ outputDir: '/media/stick/buyer_show_batch_1' });
  expect(batch.folderOf(task)).toBe('/home/out/buyer_show_batch_1');
});
