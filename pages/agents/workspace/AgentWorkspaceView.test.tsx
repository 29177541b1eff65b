// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, onTestFinished, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { type AgentWorkspaceState, emptyAgentView } from '../conversation/AgentWorkspaceState';
import { AgentWorkspaceView } from './AgentWorkspaceView';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

it('all photos that are dropped together are added to the conversation that was open, up to one that is refused', async () => {
  const files = ['a', 'b', 'c', 'd'].map((name) => new File([name], name, { lastModified: 1 }));
  const store = createStore(() => ({ ...emptyAgentView, activeId: 'one' }));
  const addFile = vi.fn(async ({ name }: File, _conversationId: string) => {
    store.setState({ activeId: 'two' });
    return name !== 'c';
  });
  const state = { ...store, addFile } as unknown as AgentWorkspaceState;
  const page = document.body.appendChild(document.createElement('div'));
  const root = createRoot(page);
  onTestFinished(() => act(() => root.unmount()));
  act(() => root.render(<AgentWorkspaceView state={state} isPreview={false} />));
  const drop = Object.assign(new Event('drop', { bubbles: true }), { dataTransfer: { files } });
  await act(async () => page.querySelector('textarea')?.dispatchEvent(drop));
  expect(addFile.mock.calls).toEqual(files.slice(0, 3).map((file) => [file, 'one']));
});

it('a message that was being sent when the login ended is in the box after the next sign-in, unless it has arrived', async () => {
  const conversation = {
    id: 'one',
    settings: { model: 'm' },
    messages: [],
    assets: [],
    selectedAssetIds: [],
  };
  const view = { ...emptyAgentView, activeId: 'one', ready: true, conversations: [conversation] };
  let answer = (_isSent: boolean) => {};
  const sending = new Promise<boolean>((resolve) => {
    answer = resolve;
  });
  /** As after a sign-in, with a state of its own. */
  const open = (changes: object = {}) => {
    const page = document.body.appendChild(document.createElement('div'));
    const root = createRoot(page);
    const store = createStore(() => ({ ...view, ...changes }));
    const state = { ...store, send: () => sending } as unknown as AgentWorkspaceState;
    act(() => root.render(<AgentWorkspaceView state={state} isPreview={false} />));
    const box = page.querySelector('textarea[aria-label="给 Agent 的消息"]') as HTMLTextAreaElement;
    return { box, close: () => act(() => root.unmount()) };
  };
  const first = open();
  act(() => {
    Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value')?.set?.call(first.box, '两张海报');
    first.box.dispatchEvent(new Event('input', { bubbles: true }));
  });
  act(() => void first.box.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true })));
  expect(first.box.value).toBe('');
  first.close();
  await act(async () => answer(false));
  const second = open();
  expect(second.box.value).toBe('两张海报');
  second.close();
  const third = open({ arrived: { requestId: 'r', conversationId: 'one', text: '两张海报' } });
  expect(third.box.value).toBe('');
  third.close();
});

it('what is typed while no conversation is open goes to the one that opens, also if another message fails and another gets photos', async () => {
  const conversations = ['one', 'two'].map((id) => ({
    ...{ id, settings: { model: 'm' }, messages: [], assets: [], selectedAssetIds: [] },
  }));
  const view = { ...emptyAgentView, activeId: 'one', uploading: 'two', ready: true, conversations };
  const store = createStore(() => view as unknown as typeof emptyAgentView);
  let answer = (_isSent: boolean) => {};
  const sending = new Promise<boolean>((resolve) => {
    answer = resolve;
  });
  const state = { ...store, send: () => sending } as unknown as AgentWorkspaceState;
  const page = document.body.appendChild(document.createElement('div'));
  const root = createRoot(page);
  onTestFinished(() => act(() => root.unmount()));
  act(() => root.render(<AgentWorkspaceView state={state} isPreview={false} />));
  const box = page.querySelector('textarea[aria-label="给 Agent 的消息"]') as HTMLTextAreaElement;
  const type = (text: string) =>
    act(() => {
      Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value')?.set?.call(box, text);
      box.dispatchEvent(new Event('input', { bubbles: true }));
    });
  const open = (activeId: string) => act(() => store.setState({ activeId }));

  type('旧');
  act(() => void box.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true })));
  open('');
  type('新');
  await act(async () => answer(false));
  expect(box.value).toBe('新');
  open('two');
  expect(box.value).toBe('新');
  open('one');
  expect(box.value).toBe('旧');

  open('');
  type('更新');
  open('one');
  expect(box.value).toBe('旧\n更新');
  const arrived = { requestId: 'r', conversationId: 'one', text: '旧' };
  act(() => store.setState({ arrived }));
  expect(box.value).toBe('更新');
});
