import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { aPendingRequest } from '../testing/aPendingRequest';
import { PendingRequestsLine } from './PendingRequestsLine';

const unsent = aPendingRequest();
const sent = aPendingRequest({ generationSubmissionState: 'unknown' });

test.each([
  [[], false],
  [[sent], false],
  [[sent, unsent], true],
  [[aPendingRequest({ generationSubmissionState: 'quote_changed' })], true],
])('%#: what was never sent can be given up', (pending, canCancel) => {
  const line = renderToStaticMarkup(<PendingRequestsLine pending={pending} onCancel={() => {}} />);
  expect(line.includes('取消未提交请求')).toBe(canCancel);
  expect(line.includes(`${pending.length} 个任务处理中`)).toBe(pending.length > 0);
});
