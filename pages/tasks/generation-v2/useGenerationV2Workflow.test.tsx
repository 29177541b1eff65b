// @vitest-environment happy-dom
import { act, StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { beforeEach, expect, test, vi } from 'vitest';
import capabilities from '../../../service/capabilities/generation-v2.json';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope, currentAccountScope } from '../../base/accountScope';
import { acquireBatchPollTask } from '../records/taskClaims';
import { aPendingRequest, POSTER } from '../testing/aPendingRequest';
import { imageCalls } from '../testing/imageCalls';
import { mergePendingImageRequests } from './imageJournal';
import { type GenerationRunner, useGenerationV2Workflow } from './useGenerationV2Workflow';

const session = { access_token: 't', actor_user_id: 1 };
let runner: GenerationRunner;

function Page(options: Partial<Parameters<typeof useGenerationV2Workflow>[0]>) {
  runner = useGenerationV2Workflow({
    apiClient: {} as never,
    session,
    businessMode: 'domestic',
    pendingWorkflow: POSTER,
    draftRevisionRef: { current: 0 },
    ...options,
  });
  return null;
}

beforeEach(() => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  openTestPage();
  beginAccountScope(session);
});

test('a page takes up its open requests, once each, and lets go of them when it closes', async () => {
  const sent = aPendingRequest({ generationSubmissionState: 'unknown' });
  mergePendingImageRequests('domestic', [sent], currentAccountScope(), POSTER);
  const api = imageCalls(capabilities);
  const root = createRoot(document.createElement('div'));
  const draw = (options: Parameters<typeof Page>[0]) =>
    act(async () =>
      root.render(
        <StrictMode>
          <Page apiClient={api as never} {...options} />
        </StrictMode>,
      ),
    );
  await draw({});
  expect(runner).toMatchObject({ pending: [{ id: sent.id }], capability: { available: true } });
  expect(api.lookupGenerationV2Request).toHaveBeenCalledOnce();

  await draw({ enabled: false });
  expect(runner).toMatchObject({ pending: [], capability: { message: '当前工作流未启用新模型' } });
  expect(await runner.refreshCapability()).toBe(false);
  expect(acquireBatchPollTask(sent.id)).toBe(true);
  await draw({ session: { ...session, actor_user_id: 2 } });
  expect(runner.capability.message).toBe('请先登录');
  await act(async () => root.unmount());
});
