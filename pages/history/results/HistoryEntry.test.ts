import { expect, test } from 'vitest';
import { openTestPage } from '../../api/testing/openTestPage';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { aTask } from '../../tasks/testing/aTask';
import { historyEntries } from './HistoryEntry';

test.each<[boolean, Partial<GenerationTask>]>([
  [true, { page: 'white', title: '音频线_白底图' }],
  [false, { page: 'video', title: '杯子' }],
])('redo is offered: %s, whatever the product is called: %j', (isOffered, fields) => {
  openTestPage();
  expect(historyEntries([aTask(fields)], [])[0]?.offersRedo).toBe(isOffered);
});
