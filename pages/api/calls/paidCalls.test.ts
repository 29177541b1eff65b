/*
 * Sends paid submissions through a stubbed host and reads the timeout that the host was given. It
 * must end at least 30 seconds before the `lostAfterMs` of that kind of call, so that the
 * connection is closed before the request is given up.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { paidCalls } from '../../../contracts/values/paidCalls';
import { type ApiClient, createApiClient } from '../ApiClient';
import { SERVICE } from '../testing/fakeService';
import { openTestPage } from '../testing/openTestPage';

beforeEach(() => void openTestPage());

const picture = {
  model: 'image_gpt_2_5',
  business_mode: 'domestic',
  workspace: 'poster',
  client_request_id: 'r',
  prompt: '杯子',
};
const set = { image_count: 1, assets: [{ token: '@图片1', url: 'https://a.test/1.png', role: 'product' }] };
const pose = {
  clientRequestId: 'r',
  pricingKey: 'key',
  mode: 'text',
  modelId: 'image_gpt',
  customerAssetId: 'photo',
  count: 1,
  sizeTier: '1K',
  generationMode: 'standard',
  textPrompt: '叉腰',
} as const;

test.each<[keyof typeof paidCalls, (api: ApiClient) => Promise<unknown>]>([
  ['vessa35', (api) => api.submitGenerationV2(picture)],
  ['poseChange', (api) => api.submitPose(pose)],
  ['others', (api) => api.submitGeneration({ ...picture, model: 'image_gpt' })],
  ['others', (api) => api.submitDigitalHumanTask({})],
  ['others', (api) => api.submitDigitalHumanTtsTask({})],
  ['others', (api) => api.analyzeEcommerceSet(set)],
])('the host closes the connection of %s %# before a request counts as lost', async (kind, call) => {
  const apiRequest = vi.fn().mockResolvedValue({ ok: false, status: 0, statusText: '', body: '' });
  vi.stubGlobal('orvanta', { apiRequest });
  // The rejection is swallowed because only the options handed to the host matter here, not the
  // outcome.
  await call(createApiClient({ baseUrl: SERVICE, accessToken: 'token' })).catch(() => {});
  // A submission that never reaches the host leaves the timeout undefined, which fails the next
  // assertion.
  const { timeoutMs } = apiRequest.mock.lastCall?.[0] ?? {};
  expect(timeoutMs).toBeGreaterThan(0);
  expect(timeoutMs).toBeLessThanOrEqual(paidCalls[kind].lostAfterMs - 30_000);
});
