import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { aPendingRequest } from '../testing/aPendingRequest';
import { PendingRequestsLine } from './PendingRequestsLine';

const unsent = aPendingRequest();
const sent = aPendingRequest({ generationSubmissionState: 'unknown' });

test.each([
  [[], false, ''],
  [[sent], false, '1 个任务处理中，会自动更新'],
  [[sent, unsent], true, '1 个任务处理中，会自动更新；1 个待提交'],
  [[aPendingRequest({ generationSubmissionState: 'quote_changed' })], true, '1 个任务待提交'],
])('%#: what was never sent can be given up', (pending, canCancel, text) => {
  const line = renderToStaticMarkup(
    <PendingRequestsLine pending={pending} onCancel={() => {}} suffix="，会自动更新" />,
  );
  expect(line.includes('取消未提交请求')).toBe(canCancel);
  expect(line).toContain(text);
});
