import { expect, test } from 'vitest';
import type { CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import type { CanvasModelRoute } from '../../../contracts/canvas/CanvasModelRoutes';
import { changedSettings, type NodeDraft } from '../document/createNodeDrafts';
import { nodeRequest, referenceImagesFrom, settingsForModel } from './nodeRequest';
import { offeredSettings, settingsSummary, withResolution } from './offeredSettings';

const node = (type: string, current_payload: object | null = null) =>
  ({ type, editor_state: {}, current_payload }) as CanvasNode;

const tier = (resolution: string, ...ratios: string[]) => ({
  resolution,
  available: true,
  aspect_ratio_sizes: Object.fromEntries(ratios.map((ratio) => [ratio, '1x1'])),
});

const pictureModel: CanvasModelRoute = {
  key: 'image_gpt_2_5',
  display_name: '',
  enabled: true,
  workflows: [
    {
      id: 'poster',
      available: true,
      resolution_options: [tier('1K', '7:3', '1:1'), tier('4K', '16:9'), tier('8K')],
    },
  ],
  limits: { max_reference_images: 3 },
};

const request = (
  target: CanvasNode,
  model: CanvasModelRoute,
  sources: CanvasNode[] = [],
  draft?: NodeDraft,
  linkedImageIds?: string[],
) => nodeRequest({ node: target, models: [model], sources, draft, linkedImageIds });

test('an image node shows only common options, and a new resolution takes a ratio that it offers', () => {
  const image = request(node('image'), pictureModel);
  expect(image).toMatchObject({ isPromptMissing: true, problem: '' });
  expect(offeredSettings(image)).toMatchObject({ ratios: ['1:1'], resolutions: ['1K', '4K'] });
  expect(withResolution(image, '4K').aspect_ratio).toBe('16:9');
});

test('a changed setting is laid over what the last run stored, and outlives a switch of the model', () => {
  const classic = (key: string) => ({
    key,
    display_name: '',
    enabled: true,
    resolutions: ['1K', '4K'],
    aspect_ratios: ['1:1'],
  });
  const models = [classic('old'), classic('new')];
  const editor_state = {
    logical_model_key: 'old',
    resolution: '1K',
    size: '1K',
    message: '晨光',
    business_mode: 'cross',
  };
  const image = { ...node('image'), editor_state };
  const shown = (draft?: NodeDraft) =>
    nodeRequest({ node: image, models, sources: [], draft, linkedImageIds: [] });
  const settings = changedSettings(editor_state, withResolution(shown(), '4K'));
  expect(settingsForModel(shown({ settings }), 'new')).toMatchObject({
    logical_model_key: 'new',
    resolution: '4K',
    message: '晨光',
    business_mode: 'cross',
  });
});

test('linked nodes and unlinked attachments count against the limit, each once', () => {
  const photo = new File([], 'a.png', { type: 'image/png' });
  const images = referenceImagesFrom(request(node('image'), pictureModel), [photo, photo]);
  const image = request(node('image'), pictureModel, [node('image')], { images }, [images[0]?.id ?? '']);
  expect(referenceImagesFrom(image, [photo])).toHaveLength(1);
  expect(() => referenceImagesFrom(image, [photo, photo])).toThrow('参考图最多 3 张，请减少图片数量');
});

test('a model that follows a reference video needs no prompt, and shows the length of that video', () => {
  const motion = {
    ...pictureModel,
    key: 'motion',
    field_schema: {},
    required_fields: ['video_url'],
    duration_source: 'reference_video',
  };
  expect(request(node('video'), motion)).toMatchObject({
    isPromptMissing: false,
    problem: '请连接动作参考视频',
  });
  const linked = request(node('video'), motion, [
    node('video', { url: 'https://cdn.test/a.mp4', duration_seconds: 7.5 }),
  ]);
  expect([linked.problem, settingsSummary(linked)]).toEqual(['', '7.5 秒']);
});
