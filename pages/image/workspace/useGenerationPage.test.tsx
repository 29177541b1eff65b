// @vitest-environment happy-dom
import { act, type SubmitEvent } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import capabilities from '../../../service/capabilities/generation-v2.json';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { surroundings } from '../../base/surroundings';
import { SubmitActionButton } from '../../forms/SubmitActionButton';
import { pageTasks, patchGenerationTask } from '../../tasks/records/generationTaskStore';
import { runtimeFailure } from '../../tasks/records/TaskRuntime';
import { fakeSaving } from '../../tasks/testing/fakeSaving';
import { imageCalls } from '../../tasks/testing/imageCalls';
import { noMaterials } from './GenerationOrder';
import { type GenerationPageState, useGenerationPage } from './useGenerationPage';

vi.mock('../../api/uploads/uploads', () => ({ uploadFiles: async () => ['https://files.example/cup.png'] }));

const session = { access_token: 't', actor_user_id: 1 };
const api = imageCalls(capabilities);
const files = { ...noMaterials, product: [new File(['cup'], 'cup.png', { type: 'image/png' })] };
let state: GenerationPageState;

function Page() {
  state = useGenerationPage({
    page: 'poster',
    title: '图片生成',
    businessMode: 'domestic',
    detailCount: 1,
    apiClient: api as never,
    session,
  });
  const submit = (event: SubmitEvent<HTMLFormElement>) => {
    event.preventDefault();
    state.runGenerationTask({ prompt: '随行杯', params: {} }, files);
  };
  return (
    <form onSubmit={submit}>
      <SubmitActionButton label="开始生成" runtime={state.runtime} />
    </form>
  );
}

async function openPage() {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  fakeSaving();
  openTestPage();
  beginAccountScope(session);
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  await act(async () => root.render(<Page />));
  return root;
}

// Ends the following of requests, which would outlast the document.
afterEach(() => void beginAccountScope());

test('what the form lacked is said until it changes', async () => {
  const root = await openPage();
  await act(async () => state.changeModel('image_gpt'));
  await act(async () => state.runGenerationTask({ prompt: '随行杯', params: {} }));
  expect(state.runtime.message).toBe('请先上传参考图');
  await act(async () => state.formChanged());
  expect(state.runtime.message).not.toBe('请先上传参考图');
  await act(async () => root.unmount());
});

test('a double click sends one Vessa 3.5 request, even when the service answers between the clicks', async () => {
  const root = await openPage();
  await act(async () => state.changeModel('image_gpt_2_5'));

  const start = Date.now();
  const submissionsAfterClickAt = async (ms: number) => {
    vi.spyOn(surroundings, 'now').mockReturnValue(start + ms);
    const params = { 输出比例: '1:1', 分辨率: '1K', 输出目录: '/pictures' };
    await act(async () => state.runGenerationTask({ prompt: '随行杯', params }));
    expect(state.runner.busy).toBe(false);
    return api.submitGenerationV2.mock.calls.length;
  };
  expect(await submissionsAfterClickAt(0)).toBe(1);
  expect(await submissionsAfterClickAt(200)).toBe(1);
  expect(await submissionsAfterClickAt(5000)).toBe(2);
  await act(async () => root.unmount());
});

test('a click that goes on while the picture is made is told so, beside the state of the picture', async () => {
  const submitGeneration = vi.fn(async () => ({ task_id: 'image_1', status: 'running' }));
  Object.assign(api, { submitGeneration });
  const root = await openPage();
  await act(async () => state.changeModel('image_gpt'));
  const press = () => act(async () => state.runGenerationTask({ prompt: '随行杯', params: {} }, files));
  await press();
  await vi.waitFor(() => expect(state.runtime.status).toBe('generating'));
  await press();
  expect(runtimeFailure(state.runtime)).toMatchObject({
    text: '刚刚已提交；要再次生成，请停 3 秒再点',
    tone: 'warning',
  });
  expect(state.runtime.status).toBe('generating');
  const [{ id = '' } = {}] = pageTasks('poster', 'domestic');
  await act(async () => void patchGenerationTask(id, { status: '生成失败', message: '图片内容不合规' }));
  expect(runtimeFailure(state.runtime)).toMatchObject({ text: '图片内容不合规', tone: 'error' });
  await act(async () => void patchGenerationTask(id, { status: '生成中' }));
  await act(async () => state.formChanged());
  expect(state.runtime).toMatchObject({ status: 'generating', taskId: 'image_1' });
  expect(submitGeneration).toHaveBeenCalledTimes(1);
  await act(async () => root.unmount());
});

test('clicks that go on order nothing more, however long', async () => {
  const submitGeneration = vi.fn(async () => ({ task_id: 'image_1', status: 'running' }));
  Object.assign(api, { submitGeneration });
  const root = await openPage();
  await act(async () => state.changeModel('image_gpt'));
  const start = Date.now();
  const now = vi.spyOn(surroundings, 'now');
  for (const ms of [0, 1_200, 2_400, 3_600]) {
    now.mockReturnValue(start + ms);
    await act(async () => document.querySelector('button')?.click());
    await vi.waitFor(() => expect(state.runtime.status).toBe('generating'));
  }
  now.mockRestore();
  expect(submitGeneration).toHaveBeenCalledTimes(1);
  await act(async () => root.unmount());
});
