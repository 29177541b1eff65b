// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { surroundings } from '../../base/surroundings';
import { storedAgentCopy } from './storedCopy';
import { useContentAgent } from './useContentAgent';
import { useContentCopy } from './useContentCopy';

afterEach(() => vi.unstubAllGlobals());

let answer = (_reply: object) => {};
const api = { generateContentPackage: () => new Promise((done) => (answer = done)) } as never;
let page: ReturnType<typeof useContentCopy>;
let agent: ReturnType<typeof useContentAgent>;

function CopyPage() {
  page = useContentCopy('xiaohongshu', '', api);
  return null;
}

function AgentPage() {
  agent = useContentAgent(api);
  return null;
}

beforeEach(() => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  openTestPage();
});

/** Returns the function that closes the page. */
async function open(actor_user_id: number, Page: () => null) {
  beginAccountScope({ actor_user_id });
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Page />));
  // A press that is still running would draw again.
  onTestFinished(() => root.unmount());
  return () => act(async () => root.unmount());
}
const arrive = () =>
  act(async () => {
    answer({ body: '正文' });
    await new Promise(setImmediate);
  });
const bodies = () => page.texts.map(({ content }) => content.body);

test('a text that arrives after the next sign-ins is shown to its account, and to no other', async () => {
  const close = await open(1, CopyPage);
  await act(async () => page.generate());
  await close();
  const closeOther = await open(2, CopyPage);
  await closeOther();
  const closeAgain = await open(1, CopyPage);
  await arrive();
  expect(bodies()).toEqual(['正文']);
  await closeAgain();
  await open(2, CopyPage);
  expect(bodies()).toEqual([]);
  openTestPage(surroundings.storage);
  await open(1, CopyPage);
  expect(bodies()).toEqual(['正文']);
});

test('a new text opens by itself, but not over another one that was opened meanwhile', async () => {
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  await open(1, CopyPage);
  const write = async (meanwhile = () => {}) => {
    await act(async () => page.generate());
    await act(async () => meanwhile());
    await arrive();
    await act(() => vi.advanceTimersByTimeAsync(5_000));
    return page.texts.findIndex(({ id }) => id === page.openId);
  };
  expect([await write(), await write()]).toEqual([0, 0]);
  expect(await write(() => page.open(page.texts[1]?.id ?? ''))).toBe(2);
  expect(page.unreadIds).toEqual([page.texts[0]?.id]);
});

test('what was entered is there again after the next sign-in, for the same account', async () => {
  const close = await open(1, CopyPage);
  await act(async () => page.field('selling_points').onChange('十秒出汁'));
  await close();
  const closeOther = await open(2, CopyPage);
  expect(page.field('selling_points').value).toBe('');
  await closeOther();
  await open(1, CopyPage);
  expect(page.field('selling_points').value).toBe('十秒出汁');
});

test('a text that is still being written for an earlier sign-in is not ordered again', async () => {
  const generate = vi.spyOn(api as { generateContentPackage: () => unknown }, 'generateContentPackage');
  for (let login = 0; login < 2; login += 1) {
    await open(1, CopyPage);
    await act(async () => page.generate());
  }
  await arrive();
  expect(bodies()).toEqual(['正文']);
  expect(generate).toHaveBeenCalledOnce();
});

test('a press at the moment when the text of an earlier sign-in arrives does not order it again', async () => {
  const close = await open(1, CopyPage);
  await act(async () => page.generate());
  await close();
  await open(1, CopyPage);
  await arrive();
  await act(async () => page.generate());
  expect(page.copyNotice.text).toContain('文案刚刚写好');
});

test('a text of the content page that arrives after its account has signed out is there when it returns', async () => {
  const close = await open(1, AgentPage);
  await act(async () => agent.submit());
  await close();
  await open(2, AgentPage);
  await arrive();
  expect(storedAgentCopy()).toBe(null);
  await open(1, AgentPage);
  expect(agent.result?.body).toBe('正文');
});
