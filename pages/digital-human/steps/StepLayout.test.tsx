// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import type { ApiClient } from '../../api/ApiClient';
import { beginAccountScope } from '../../base/accountScope';
import { Studio } from '../Studio';
import { readTask } from '../tasks/DigitalHumanTask';
import { StepLayout } from './StepLayout';

// React checks this flag before it accepts `act` outside its own test tools.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test('the history shows how a video has ended since the list was read', async () => {
  beginAccountScope({ actor_user_id: 1 });
  // The service reports the task as running, so the word for failure looked for below can't come
  // from this list.
  const listDigitalHumanHistory = async () => ({ items: [{ task_id: 'dhv_1', status: 'running' }] });
  // The client has this one method, hence the double cast; a call to another would throw.
  const studio = new Studio({ listDigitalHumanHistory } as unknown as ApiClient);
  await studio.tracker.load('video');
  // Uses the id from the list and comes after the load, as news of a task that is already listed
  // would.
  studio.tracker.upsertTask(readTask('video', { task_id: 'dhv_1', status: 'failed' }));
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  const layout = { studio, title: '', count: '', action: null, form: null, foot: null, children: null };
  await act(async () => root.render(<StepLayout {...layout} />));
  expect(document.querySelector('ul')?.textContent).toContain('失败');
  // Unmounting inside `act` lets the effects' cleanups finish before the test ends.
  await act(async () => root.unmount());
});
