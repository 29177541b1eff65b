// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, onTestFinished, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { type AgentWorkspaceState, emptyAgentView } from '../conversation/AgentWorkspaceState';
import { AgentWorkspaceView } from './AgentWorkspaceView';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

it('all photos that are dropped together are added, up to one that is refused', async () => {
  const files = ['a', 'b', 'c', 'd'].map((name) => new File([name], name, { lastModified: 1 }));
  const addFile = vi.fn(async ({ name }: File) => name !== 'c');
  const state = { ...createStore(() => emptyAgentView), addFile } as unknown as AgentWorkspaceState;
  const page = document.body.appendChild(document.createElement('div'));
  const root = createRoot(page);
  onTestFinished(() => act(() => root.unmount()));
  act(() => root.render(<AgentWorkspaceView state={state} isPreview={false} />));
  const drop = Object.assign(new Event('drop', { bubbles: true }), { dataTransfer: { files } });
  await act(async () => page.querySelector('textarea')?.dispatchEvent(drop));
  expect(addFile.mock.calls.flat()).toEqual(files.slice(0, 3));
});
