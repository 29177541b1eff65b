import { beforeEach, describe, expect, test, vi } from 'vitest';
import { ordinaryImageModelOptions } from '../../../contracts/values/imageModels';
import type { AccountSession } from '../../api/AccountSession';
import { beginAccountScope, currentAccountScope } from '../../base/accountScope';
import { validatePendingImageRequest } from '../../tasks/generation-v2/PendingImageRequest';
import { checkLegacyRecord } from '../../tasks/pose-receipts/legacyJournal';
import { allocateOutfitPairs, type OutfitAllocationInput } from './allocateOutfitPairs';
import { buildOutfitTaskDraft, type OutfitTaskInput } from './buildOutfitTaskDraft';
import { pickOutfitMotionHint } from './outfitPrompt';
import { type AgentOutfitContext, prepareAgentOutfit } from './prepareAgentOutfit';

const session = { actor_user_id: 7 } as AccountSession;
beforeEach(() => void beginAccountScope(session));

/** Garments and models are letters. The random source shuffles A, B, C to B, C, A. */
const allocate = (
  quantities: Record<string, number>,
  models: string,
  more?: Partial<OutfitAllocationInput>,
) =>
  allocateOutfitPairs({
    garments: Object.keys(quantities).map((id) => ({ id })),
    models: [...models].map((id) => ({ id })),
    quantities,
    random: () => 0,
    ...more,
  });
const inPoses = (poses: Record<string, string>): Partial<OutfitAllocationInput> => ({
  avoidDuplicatePoses: true,
  poseGroups: Object.fromEntries(
    Object.entries(poses).map(([id, group]) => [id, { group, status: 'manual' }]),
  ),
});

describe('allocation', () => {
  test.each<[Record<string, number>, string, Partial<OutfitAllocationInput>, string, RegExp]>([
    [{ g: 0 }, '', {}, '', /^$/],
    [{ g: 1, h: 1 }, 'ABC', {}, 'gB hC', /^$/],
    [{ g: 2, h: 3 }, 'ABC', {}, 'gB gC hA hB hC', /^$/],
    [{ g: 3 }, 'A', {}, 'gA gA2 gA3', /^第1个颜色需要3张，可用模特1张；其中2张/],
    [{ g: 1, h: 1 }, 'ABC', { kept: { g: ['B', 'C'] } }, 'gA hB', /^$/],
    [{ g: 2 }, 'ABC', inPoses({ A: '坐', B: '站', C: '站' }), 'gB gA', /^$/],
    [{ g: 2 }, 'AB', inPoses({ A: '站', B: '站' }), 'gB gA', /^第1个颜色可用姿势组不足，1张/],
    [{ g: 2 }, 'AB', inPoses({ A: ' ', B: ' ' }), 'gB gA', /^2张模特图未识别[^第]*$/],
  ])('%j on %s with %j', (quantities, models, more, expected, warning) => {
    const { pairs, warnings } = allocate(quantities, models, more);
    expect(pairs.map(({ id }) => JSON.parse(id).join('')).join(' ')).toBe(expected);
    expect(warnings.join()).toMatch(warning);
  });

  test.each([
    [{ g: 100, h: 1 }, 'A', '单批最多生成100张'],
    [{ g: 2.5 }, 'A', '须为0–100的整数'],
    [{ g: 1 }, '', '请先添加至少一张模特图片'],
    [{ g: 1 }, 'AA', '素材标识为空或重复'],
  ])('%j on %s is refused', (quantities, models, message) => {
    expect(() => allocate(quantities, models)).toThrow(message);
  });
});

test('motion hints start at the hash of the batch id and wrap around', () => {
  expect(pickOutfitMotionHint('abc', 0)).toMatch(/^下巴轻微抬起/);
  expect(pickOutfitMotionHint('abc', 6)).toMatch(/^头部轻微转向左侧/);
});

describe('task drafts', () => {
  const material = (id: string) => ({ id, name: id, url: `https://files.test/${id}.jpg` });
  const input: OutfitTaskInput = {
    id: 'task',
    batchId: 'batch',
    pair: { id: 'pair', garmentId: 'dress', modelId: 'base' },
    garment: material('dress'),
    model: material('base'),
    businessMode: 'crossBorder',
    session,
    settings: { model: 'image_gpt_2_5', resolution: '1K', ratio: '3:4', requirements: ' 保留纽扣 ' },
    outputDir: '/results',
  };

  test.each(ordinaryImageModelOptions)(
    '$value is accepted by its journal, with and without a face',
    ({ value }) => {
      for (const [face, order, start] of [
        [undefined, ['base', 'dress'], /^图1（第1张图片）/],
        [material('face'), ['face', 'dress', 'base'], /^成片人物的脸型/],
      ] as const) {
        const task = buildOutfitTaskDraft({ ...input, face, settings: { ...input.settings, model: value } });
        const scope = currentAccountScope();
        if (task.generationRoute)
          validatePendingImageRequest(task, 'crossBorder', scope, {
            page: 'outfit_batch',
            workspace: 'poster',
          });
        else checkLegacyRecord(task, 'crossBorder', scope);
        const { prompt, urls, image_refs: references } = task.regenerateRequest.payload;
        expect(JSON.stringify(urls ?? references).match(/\w+(?=\.jpg)/g)).toEqual(order);
        expect(prompt).toMatch(start);
        expect(prompt).toMatch(/\n补充换装要求：保留纽扣$/);
      }
    },
  );

  test.each(['http://files.test/a.jpg', ' https://files.test/a.jpg', 'https://me@files.test/a.jpg'])(
    'refuses %s',
    (url) => {
      expect(() => buildOutfitTaskDraft({ ...input, model: { ...input.model, url } })).toThrow(
        '换装素材地址无效',
      );
    },
  );
});

describe("the agent's step", () => {
  const sources = ['g', 'a', 'b'].map((id) => ({
    asset_id: id,
    kind: 'image',
    name: id,
    url: `https://files.test/${id}`,
  }));
  const args = {
    garment_ids: ['g'],
    quantities: [2],
    model_ids: ['a', 'b'],
    sources,
    model: 'image_gpt',
    resolution: '1K',
    ratio: '3:4',
  };
  const context = (more?: Partial<AgentOutfitContext>): AgentOutfitContext => ({
    runId: 'r',
    session,
    outputDir: '/results',
    signal: new AbortController().signal,
    check() {},
    read: async () => new File([], 'photo'),
    detect: () => Promise.reject(new Error('no model')),
    random: () => 0,
    ...more,
  });

  test('a failed detection only warns', async () => {
    const { items, warnings } = await prepareAgentOutfit({ ...args, avoid_duplicate_poses: true }, context());
    expect(items).toMatchObject([
      {
        item_id: '1',
        title: 'g · b',
        reference_ids: ['b', 'g'],
        payload: { client_request_id: 'agent-prepare-r-1' },
      },
      {
        item_id: '2',
        submit_method: 'generation',
        prompt: expect.stringContaining(pickOutfitMotionHint('r', 1)),
      },
    ]);
    expect(warnings).toEqual([expect.stringMatching(/^2张模特图未识别/)]);
  });

  test('a cancellation during detection ends it', async () => {
    const abort = new AbortController();
    const detect = vi.fn(async () => {
      abort.abort(new Error('deadline'));
      return null;
    });
    const step = prepareAgentOutfit(
      { ...args, avoid_duplicate_poses: true },
      context({ detect, signal: abort.signal }),
    );
    await expect(step).rejects.toThrow('deadline');
    expect(detect).toHaveBeenCalledOnce();
  });

  test.each([
    [{ quantities: [1, 1] }, '换装素材、数量或模型参数不完整'],
    [{ model_ids: ['x'] }, '换装素材不在本次领取的列表中'],
    [
      { sources: sources.map((source) => ({ ...source, url: 'http://files.test/a' })) },
      '换装素材不在本次领取的列表中',
    ],
  ])('refuses %j', (change, message) =>
    expect(prepareAgentOutfit({ ...args, ...change }, context())).rejects.toThrow(message),
  );
});
