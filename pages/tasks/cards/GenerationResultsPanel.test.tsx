// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { watchPointer } from '../../base/pressSeries';
import {
  patchGenerationTask,
  upsertGenerationTask,
  writeGenerationTasks,
} from '../records/generationTaskStore';
import { whileOrdered } from '../records/orderedPictures';
import type { TaskStatus } from '../records/requestStage';
import { onceForSource } from '../replay/canReplayTask';
import { replayTask } from '../replay/replayTask';
import { aTask } from '../testing/aTask';
import { fakeSaving } from '../testing/fakeSaving';
import * as cards from './cardView';
import { GenerationResultsPanel } from './GenerationResultsPanel';

const drawn = vi.spyOn(cards, 'cardView');
let place: HTMLElement;
let root: Root;

const show = (props: Partial<Parameters<typeof GenerationResultsPanel>[0]> = {}) =>
  act(async () =>
    root.render(
      <GenerationResultsPanel
        page="multi_image"
        businessMode="domestic"
        appearance="workspace"
        onRestore={() => {}}
        {...props}
      />,
    ),
  );

const titles = () => [...place.querySelectorAll('article h3')].map(({ textContent }) => textContent);
const button = (name: string) =>
  [...place.querySelectorAll('button')].find(
    (found) => (found.getAttribute('aria-label') ?? found.querySelector('span')?.textContent) === name,
  );
const press = (name: string) => act(async () => button(name)?.click());

function store(count: number, statuses: TaskStatus[] = []) {
  // One time for all: the list is ordered by last change, and a clock tick would reorder it.
  const updatedAt = new Date().toISOString();
  const task = (age: number) =>
    aTask({
      updatedAt,
      id: `task-${age}`,
      title: `${age}`,
      taskId: `image_${age}`,
      status: statuses[age] ?? '生成中',
      progress: 10,
      createdAt: new Date(Date.now() - age * 60_000).toISOString(),
    });
  writeGenerationTasks(Array.from({ length: count }, (_, age) => task(age)));
}

beforeEach(() => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
  place = document.createElement('div');
  root = createRoot(place);
});
afterEach(async () => {
  await act(async () => root.unmount());
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

test('the progress of one task re-renders one card and moves none', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  store(5);
  await show();
  const before = titles();
  drawn.mockClear();
  patchGenerationTask('task-3', { progress: 62 });
  await act(async () => void vi.runAllTimers());
  expect(drawn.mock.calls.map(([{ id }]) => id)).toEqual(['task-3']);
  expect(place.textContent).toContain('62%');
  expect(titles()).toEqual(before);
  // A page re-renders at every keystroke, with new callbacks.
  drawn.mockClear();
  await show();
  expect(drawn).not.toHaveBeenCalled();
});

test('a finished card keeps its progress until its picture can be drawn', async () => {
  store(1);
  await show();
  await act(async () =>
    patchGenerationTask('task-0', { status: '已完成', resultImages: ['http://x/1.png'] }),
  );
  expect(place.textContent).toContain('10%');
  const picture = place.querySelector('article img');
  Object.assign(picture ?? {}, { decode: () => Promise.resolve() });
  await act(async () => picture?.dispatchEvent(new Event('load')));
  expect(place.textContent).not.toContain('10%');
});

test('a double click on 保存 writes one copy, and shows a picture again that was moved away', async () => {
  const [address, platform] = ['orvx-local://moved', 'linux'];
  const { requests } = fakeSaving({ platform, fileUrls: async () => [address] });
  const saved = aTask({ taskId: 'image_1', status: '已完成', progress: 100, outputDir: '/pictures' });
  writeGenerationTasks([{ ...saved, resultImages: [address] }]);
  await show();
  const picture = () => place.querySelector('article img');
  await act(async () => void picture()?.dispatchEvent(new Event('error')));
  expect(picture()).toBeNull();
  await press('保存');
  await act(async () => void (await vi.waitFor(() => expect(requests).toHaveLength(1))));
  await press('保存');
  expect([picture() !== null, requests.length]).toEqual([true, 1]);
});

test('closed cards can be had back, with all that the limit hid', async () => {
  store(4);
  await show({ limit: 2 });
  expect(titles()).toEqual(['0', '1']);
  await press('关闭任务卡片');
  expect(titles()).toEqual(['1', '2']);
  await press('恢复查看 1 项已关闭卡片');
  expect(titles()).toEqual(['0', '1', '2', '3']);
  await press('收起已关闭卡片');
  expect(titles()).toEqual(['1', '2']);
});

test('a double click does nothing to the card that moves under the pointer', async () => {
  store(3);
  await show();
  const click = (detail: number) =>
    act(async () =>
      button('关闭任务卡片')?.dispatchEvent(new MouseEvent('click', { bubbles: true, detail })),
    );
  await click(1);
  await click(2);
  expect(titles()).toEqual(['1', '2']);
  await click(1);
  expect(titles()).toEqual(['2']);
});

test('shows the tasks of its page, mode, filter and account', async () => {
  store(4, ['部分完成', '保存失败', '生成中', '已完成']);
  await show({ statusFilter: '已完成' });
  expect(titles()).toEqual(['0', '3']);
  await show({ statusFilter: '失败' });
  expect(titles()).toEqual(['1']);
  await show({ businessMode: 'crossBorder' });
  expect(place.textContent).toContain('暂无任务');
  beginAccountScope({ actor_user_id: 2 });
  await show();
  expect(titles()).toEqual([]);
});

function storeReplayable(count = 1) {
  store(count, Array(count).fill('生成失败'));
  for (let age = 0; age < count; age += 1)
    patchGenerationTask(`task-${age}`, {
      outputDir: '/out',
      regenerateRequest: {
        submitMethod: 'generation',
        payload: { model: 'image_gpt', client_request_id: `task-${age}`, business_mode: 'domestic' },
      },
    });
}

test('a task can be regenerated again as soon as the last time is over', async () => {
  vi.useFakeTimers();
  storeReplayable();
  const showPage = () => show({ onRegenerate: (task) => onceForSource(task, () => Promise.resolve()) });
  await showPage();
  await press('重新生成');
  // Typing in the form draws the cards meanwhile.
  await showPage();
  expect(place.textContent).toContain('或新任务正在处理');
  await act(() => vi.advanceTimersByTimeAsync(2000));
  expect(place.textContent).not.toContain('或新任务正在处理');
});

test('a card is free again when an order of its picture has ended, which changes no record', async () => {
  storeReplayable();
  patchGenerationTask('task-0', { details: { pictureKey: 'cup' } });
  let end = () => {};
  const order = whileOrdered(
    ['multi_image', 'domestic'],
    ['cup'],
    () => new Promise<void>((done) => (end = done)),
  );
  await show({ onRegenerate: async () => {} });
  expect(place.textContent).toContain('或新任务正在处理');
  await act(() => {
    end();
    return order;
  });
  expect(place.textContent).not.toContain('或新任务正在处理');
});

test('a second press does not regenerate twice, and a refusal is shown', async () => {
  storeReplayable();
  let refuse = (_: Error) => {};
  const onRegenerate = vi.fn(() => new Promise((_, reject) => (refuse = reject)));
  await show({ onRegenerate });
  const again = button('重新生成');
  await act(async () => {
    again?.click();
    again?.click();
  });
  expect(button('提交中…')).toBe(again);
  await act(async () => refuse(new Error('积分不足')));
  expect(onRegenerate).toHaveBeenCalledTimes(1);
  expect(place.textContent).toContain('积分不足');
});

test('a card says nothing more of a lost reply once the new picture is there', async () => {
  storeReplayable();
  const details = { replaySourceTaskId: 'task-0' };
  const onRegenerate = async () => {
    upsertGenerationTask(
      aTask({ id: 'new', status: '等待恢复', generationSubmissionState: 'unknown', details }),
    );
    throw new UserRefusal('请勿重复提交', { reason: 'unconfirmed' });
  };
  await show({ onRegenerate });
  await press('重新生成');
  expect(place.textContent).toContain('请勿重复提交');
  const found = { taskId: 'image_9', generationSubmissionState: undefined, status: '已完成' } as const;
  await act(async () => void patchGenerationTask('new', found));
  expect(place.textContent).not.toContain('请勿重复提交');
});

test('a card says nothing more of an order of the form once that has made its picture', async () => {
  storeReplayable();
  const details = { pictureKey: 'cup' };
  patchGenerationTask('task-0', { details });
  const session = { actor_user_id: 1, access_token: 'token' } as AccountSession;
  await show({ onRegenerate: (task) => replayTask(task, {} as ApiClient, session) });
  let end = () => {};
  const uploads = () => new Promise<void>((done) => (end = done));
  const order = whileOrdered(['multi_image', 'domestic'], ['cup'], uploads);
  await press('重新生成');
  expect(place.textContent).toContain('这张图片正在重新生成');
  await act(() => {
    upsertGenerationTask(aTask({ id: 'new', taskId: 'image_9', status: '已完成', details }));
    end();
    return order;
  });
  expect(place.textContent).toMatch(/已重新生成$/);
});

/** A press of the pointer, which rests from then on. */
const click = (name: string, card: number, screenX: number) =>
  act(async () => {
    const buttons = place.querySelectorAll('article')[card]?.querySelectorAll('button') ?? [];
    const found = [...buttons].find((each) =>
      (each.getAttribute('aria-label') ?? each.textContent)?.startsWith(name),
    );
    for (const type of ['pointermove', 'pointerdown', 'pointerup', 'click'])
      found?.dispatchEvent(new MouseEvent(type, { bubbles: true, detail: 1, screenX, screenY: 9 }));
  });

test('a card that has just come under the pointer orders nothing and leaves the form as it is, but can be closed', async () => {
  watchPointer(window);
  storeReplayable(4);
  const [onRegenerate, onRestore] = [vi.fn(async () => {}), vi.fn()];
  document.body.append(place);
  await show({ onRegenerate, onRestore });
  await click('重新生成', 1, 300);
  await click('重新生成', 0, 302);
  expect(onRegenerate).toHaveBeenCalledTimes(1);
  await click('查看', 2, 302);
  expect(onRestore).not.toHaveBeenCalled();
  await click('查看', 3, 500);
  expect(onRestore).toHaveBeenCalledTimes(1);

  await click('关闭任务卡片', 0, 90);
  await click('关闭任务卡片', 0, 90);
  expect(titles()).toHaveLength(2);
  place.remove();
});
