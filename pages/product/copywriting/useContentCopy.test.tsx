// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { CopyTexts } from './CopyTexts';
import { storedCopy } from './storedCopy';
import { useContentAgent } from './useContentAgent';
import { useContentCopy } from './useContentCopy';

afterEach(() => vi.unstubAllGlobals());

let answer = (_reply: object) => {};
const reply = new Promise((done) => (answer = done));
const api = { generateContentPackage: () => reply } as never;
let order = () => {};

function Page() {
  const copy = useContentCopy('xiaohongshu', '', api);
  const agent = useContentAgent(api);
  order = () => {
    copy.generate();
    agent.submit();
  };
  return null;
}

test('texts that arrive after their account has signed out are there when it returns', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Page />));
  await act(async () => order());
  await act(async () => root.unmount());
  beginAccountScope({ actor_user_id: 2 });
  answer({ body: '正文' });
  await new Promise(setImmediate);
  const kept = () => [
    new CopyTexts('xiaohongshu').getState().texts[0]?.content.body,
    storedCopy('agent')?.body,
  ];
  expect(kept()).toEqual([undefined, undefined]);
  beginAccountScope({ actor_user_id: 1 });
  expect(kept()).toEqual(['正文', '正文']);
});
