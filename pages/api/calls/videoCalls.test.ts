import { afterEach, expect, test, vi } from 'vitest';
import generationV2 from '../../../service/capabilities/generation-v2.json';
import { omniCapability } from '../../../service/video/videoCapabilities';
import { createApiClient } from '../ApiClient';
import { fakeService, SERVICE } from '../testing/fakeService';

const api = createApiClient({ baseUrl: SERVICE, accessToken: 'token' });
afterEach(() => vi.unstubAllGlobals());

const secrets = { actor_user_id: 1, billing_account_id: 2, api_key: 'k', output_dir: '/home/a' };
const image = { role: 'product_image', asset_id: 'a1' };

test.each([
  [
    'submitVideoUpscale',
    { model: 'video_upscale_hd', mode: 'x', keep_audio: true, balance: 3 },
    { model: 'video_upscale_hd' },
  ],
  ['submitVideoReplace', { mode: 'person_replace', permissions: [] }, { mode: 'person_replace' }],
  [
    'generateVideoScript',
    { prompt: '杯子', charged: true, image_refs: [image, { ...image, url: 'blob:x' }] },
    { prompt: '杯子', image_refs: [image], video_refs: [] },
  ],
  ['estimateHelpWrite', { text: '杯子', image_refs: [image] }, { text_ideas: ['杯子'], assets: [image] }],
  ['saveHelpWriteDraft', { title: '草稿' }, { title: '草稿' }],
] as const)('%s sends only what the service may see', async (method, request, body) => {
  const { sent } = fakeService();
  await api[method]({ ...request, ...secrets });
  expect(sent.map((call) => call.body)).toEqual([body]);
});

test('MiniMax H3 on the legacy route is journalled as sent, and a relay failure in a 200 reply fails it', async () => {
  const { sent } = fakeService({
    'POST /client/generation/submit': [200, { code: 0, data: { message: '转发请求失败' } }],
  });
  const journal = vi.fn();
  const submitted = api.submitMinimaxH3Generation(
    {
      capability: {
        ...generationV2.models[1],
        enabled: true,
        supports_video_input: false,
        points_per_second: 1,
      },
      businessMode: 'crossBorder',
      clientRequestId: 'r',
      draft: {
        prompt: '杯子',
        duration: 5,
        resolution: '2K',
        ratio: '1:1',
        materialMode: 'frames',
        materials: [],
      },
    },
    journal,
  );
  await expect(submitted).rejects.toMatchObject({ status: 422 });
  expect(sent[0]?.body).toMatchObject({ model_id: 'video_minimax_h3', business_mode: 'crossBorder' });
  expect(journal.mock.calls).toEqual([[sent[0]?.body]]);
});

test('only a reference upload of the SKU family is prepared with its flag', async () => {
  const { calls } = fakeService();
  await api.prepareTolmoVideoUpload({});
  await api.prepareTolmoVideoUpload({}, true);
  await api.completeTolmoVideoUpload({});
  expect(calls().map((call) => call.replace('POST /client/video/tolmo/upload/', ''))).toEqual([
    'prepare',
    'prepare?wan_reference=true',
    'complete',
  ]);
});

test('nothing is sent when a check or the journal refuses', async () => {
  const { sent } = fakeService();
  const omni = {
    model: 'video_google_omni',
    business_mode: 'domestic',
    client_request_id: 'r',
    prompt: '杯子',
    duration: 10,
    aspect_ratio: '9:16',
    resolution: '720p',
  };
  const fullJournal = () => {
    throw new Error('journal full');
  };
  await expect(api.submitVessa41(omni, omniCapability, fullJournal)).rejects.toThrow('journal full');
  await expect(api.submitVideoUpscale({ frame_load_cap: 9 })).rejects.toThrow('视频处理范围');
  await expect(api.listVideoToolJobs(1.5)).rejects.toThrow('invalid_history_cursor');
  expect(sent).toEqual([]);
});

test.each([
  [{ url: 'https://cdn.example.com/a' }, 404, '服务端还没有开通语音转写'],
  [{ url: 'https://cdn.example.com/a' }, 200, '没有识别到语音内容'],
  [{}, 200, '语音文件上传失败'],
])('dictation after the upload reply %j and status %i fails with %s', async (upload, status, message) => {
  fakeService({ 'POST /client/voice/transcribe': [status, { text: ' ' }] });
  vi.stubGlobal('fetch', async () => Response.json(upload));
  await expect(api.transcribeVoice(new Blob(['a']))).rejects.toThrow(message);
});
