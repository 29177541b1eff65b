import { expect, test, vi } from 'vitest';
import { practicePages } from '../../../tests/practicePages';
import { memoryStorage } from '../../api/testing/openTestPage';
import { makeClientRequestId } from '../../base/requestIds';
import { enterSurroundings, type PageStorage, surroundings } from '../../base/surroundings';
import { loadGenerationTasks } from '../records/generationTaskStore';
import { LegacyImageRecovery } from '../recovery/LegacyImageRecovery';
import { aTask } from '../testing/aTask';
import { submitLegacyPageRequest } from './legacyPageRequest';

const practice = practicePages();

/** Time skipped by the fake clock. */
let skipped = 0;

function openPage(storage: PageStorage, killedAt?: number) {
  const { api, host, account } = practice.openPage(storage, killedAt);
  const { now } = surroundings;
  enterSurroundings({ ...surroundings, now: () => now() + skipped });
  const recovery = new LegacyImageRecovery(api, account);
  recovery.start();
  const press = () => {
    const id = makeClientRequestId('domestic-poster');
    return submitLegacyPageRequest({
      api,
      task: aTask({ id, page: 'poster', outputDir: '/out', outputCount: '1', status: '上传素材' }),
      async prepare() {
        await api.fetchUploadConfig();
        return {
          model: 'image_gpt',
          business_mode: 'crossBorder',
          workspace: 'poster',
          output_count: 1,
          client_request_id: id,
          prompt: '杯子',
        };
      },
    });
  };
  return { press, host, recovery };
}

const words = () => loadGenerationTasks().map(({ status }) => status);

async function untilSettled(): Promise<void> {
  await vi.waitUntil(
    () => {
      skipped += 10_000;
      return /已完成|提交失败|生成失败|停止等待/.test(words()[0] ?? '');
    },
    { timeout: 60_000, interval: 10 },
  );
}

test.each<[string, unknown, string, number]>([
  ['finishAfter', 4, '已完成', 0.8],
  ['replyLost', undefined, '已完成', 0.8],
  ['brokenJson', undefined, '已完成', 0.8],
  ['deadResult', undefined, '已完成', 0.8],
  ['httpStatus', 502, '提交已停止等待', 0],
  ['requestLost', undefined, '提交已停止等待', 0],
  ['pointsRefused', undefined, '提交失败', 0],
  ['taskFailed', undefined, '生成失败', 0],
])('%s %s: ends as %s, and costs %s', async (name, value, status, cost) => {
  await practice.order(name, value);
  const page = openPage(memoryStorage());
  page.press();
  await untilSettled();
  page.recovery.stop();
  expect(words()).toEqual([status]);
  expect(await practice.submissions()).toMatchObject({ cost, isEachSentOnce: true });
  expect(page.host.files).toHaveLength(cost ? 1 : 0);
});

test('killed at any moment, the client sends nothing twice and saves what was paid', async () => {
  for (let moment = 1; ; moment += 1) {
    await practice.reset();
    const storage = memoryStorage();
    const killed = openPage(storage, moment);
    killed.press();
    const isOver = () => killed.host.isAlive() && killed.host.files.length > 0 && words()[0] === '已完成';
    await vi.waitUntil(() => isOver() || !killed.host.isAlive(), 10_000);
    killed.recovery.stop();
    if (isOver()) return expect(moment).toBeGreaterThan(10);

    const { host, recovery } = openPage(storage);
    await untilSettled();
    recovery.stop();
    const { cost, isEachSentOnce } = await practice.submissions();
    const end = cost ? '已完成' : moment <= 2 ? '提交失败' : '提交已停止等待';
    expect([moment, words(), host.files.length, isEachSentOnce]).toEqual([moment, [end], cost ? 1 : 0, true]);
  }
}, 60_000);
