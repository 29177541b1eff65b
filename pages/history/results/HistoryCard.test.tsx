// @vitest-environment happy-dom
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { openTestPage } from '../../api/testing/openTestPage';
import { aTask } from '../../tasks/testing/aTask';
import { HistoryCard } from './HistoryCard';
import { historyEntries } from './HistoryEntry';

test('a request without an answer is said to be looked up, not that the service is down', () => {
  openTestPage();
  const message = '当前服务暂不可用，请稍后重试';
  const task = aTask({ status: '等待恢复', generationSubmissionState: 'unknown', message });
  const [entry] = historyEntries([{ ...task, taskId: undefined }], []);
  if (!entry) throw new Error('No entry');
  const nothing = () => {};
  const actions = { onPreview: nothing, onRedo: nothing, onSave: nothing, onDismiss: nothing };
  const states = { isSaving: false, isRedoing: false, isRedoBlocked: false };
  const html = renderToStaticMarkup(<HistoryCard entry={entry} ratio={1} {...states} {...actions} />);
  expect(html).toContain('请勿重复提交');
  expect(html).not.toContain(`<p>${message}`);
});
