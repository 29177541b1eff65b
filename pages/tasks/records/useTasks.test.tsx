// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { aTask } from '../testing/aTask';
import { patchGenerationTask, writeGenerationTasks } from './generationTaskStore';
import { useTasks } from './useTasks';

function Finished({ rendered }: { rendered: number[] }) {
  rendered.push(useTasks((tasks) => tasks.filter(({ status }) => status === '已完成').length));
  return null;
}

test.each([
  [5, [0, 1, 2, 3]],
  [50, [0, 3]],
])('three changes among %i running tasks render %j', (count, expected) => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.useFakeTimers();
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
  writeGenerationTasks(Array.from({ length: count }, (_, id) => aTask({ id: `t${id}`, status: '生成中' })));
  const rendered: number[] = [];
  const root = createRoot(document.createElement('div'));
  act(() => root.render(<Finished rendered={rendered} />));
  for (const id of ['t0', 't1', 't2']) act(() => patchGenerationTask(id, { status: '已完成' }));
  act(() => void vi.advanceTimersByTime(1_000));
  expect(rendered).toEqual(expected);
  act(() => root.unmount());
});
