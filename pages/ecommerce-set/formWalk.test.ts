import * as fc from 'fast-check';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  choosesFormat,
  resolutionsForModel,
  SET_FORMATS,
  SET_MODELS,
  type SetModel,
  setRatiosForModel,
} from '../../contracts/ecommerce-set/setModels';
import { SET_MODES } from '../../contracts/ecommerce-set/setModes';
import { SET_REFERENCE_ROLES, type SetReferenceRole } from '../../contracts/ecommerce-set/setReferences';
import { asPlainObject, type PlainRecord, recordsIn } from '../../contracts/values/records';
import capabilities from '../../service/capabilities/generation-v2.json';
import type { ApiClient } from '../api/ApiClient';
import { memoryStorage, openTestPage } from '../api/testing/openTestPage';
import { beginAccountScope } from '../base/accountScope';
import { aResult, imageCalls } from '../tasks/testing/imageCalls';
import {
  changeSetCount,
  changeSetMode,
  changeSetModel,
  editSetItem,
  switchToManualPrompts,
} from './form/formActions';
import { removeReference, setReferenceRole, uploadSetReferences } from './form/referenceActions';
import { generateSet } from './generation/generateSet';
import { redoSetImage, rowPromptOf } from './generation/redoSetImage';
import { startSetAnalysis } from './requests/startSetAnalysis';
import { startSetDesigner } from './startSetDesigner';
import { SetDesigner } from './state/SetDesigner';
import type { SetDesignerState } from './state/SetDesignerState';
import { setFormStatus } from './state/setFormStatus';

vi.mock('../api/uploads/uploadAssetFile', () => ({
  uploadAssetFile: async (_api: unknown, { name }: File) => ({
    asset_id: name,
    url: `https://files.test/${name}`,
  }),
}));

beforeEach(() => vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const seconds = (count: number) => vi.advanceTimersByTimeAsync(count * 1000);

/** Makes every picture at once. An analysis takes three seconds, and names ratios of its own. */
function openService() {
  const sent: PlainRecord[] = [];
  const calls = imageCalls(capabilities);
  const accept = calls.submitGenerationV2.getMockImplementation();
  let asked: PlainRecord = {};
  return {
    sent,
    api: Object.assign(calls, {
      submitGenerationV2: async (...order: Parameters<typeof calls.submitGenerationV2>) => {
        sent.push(order[0] as PlainRecord);
        return accept?.(...order);
      },
      submitGeneration: async (order: PlainRecord, beforeSend?: (body: PlainRecord) => void) => {
        beforeSend?.(order);
        sent.push(order);
        const id = `image_${order.client_request_id}`;
        return { task_id: id, status: 'completed', result_urls: [`https://r.test/${id}.png`] };
      },
      queryTask: async (taskId: string) => aResult(taskId.slice('v2_'.length)),
      getEcommerceSetCapabilities: async () => ({}),
      fetchUploadConfig: async () => ({}),
      analyzeEcommerceSet: async (request: PlainRecord) => {
        asked = request;
        return { task_id: 'a', status: 'queued' };
      },
      getEcommerceSetAnalysisTask: async () => ({
        status: 'completed',
        analysis_id: `analysis-${asked.client_request_id}`,
        items: recordsIn(asked.target_items).map(({ index, ratio }) => ({
          index,
          ratio: index === 2 ? '3:4' : ratio,
          prompt: `以 @图片1 为主体，分析出的画面 ${index}`,
        })),
      }),
    }),
  };
}

function openPage(api: object) {
  const designer = new SetDesigner({
    apiClient: api as ApiClient,
    session: { access_token: 'token', actor_user_id: 7 },
    businessMode: 'domestic',
  });
  return Object.assign(designer, { close: startSetDesigner(designer) });
}
type Page = ReturnType<typeof openPage>;

const TEXTS = ['白底', '放在 @图片2 旁', '@图片3 里的 @图片1', '窗边', ''];
const at = <Entry>(entries: readonly Entry[], place: number): Entry =>
  entries[place % entries.length] as Entry;
const photoAt = ({ state }: Page, place: number) => state.references[place % 5]?.id ?? '';

const settingsOf = ({ mode, count, model, ratio, resolution, format }: SetDesignerState) =>
  [mode, count, model, ratio, resolution, format].join();

/** A text with the names of the pictures that it speaks of. */
const named = (text: unknown, nameOf: (token: string) => unknown): string =>
  String(text).replace(/@图片\d+/g, (token) => `<${nameOf(token)}>`);

const photosNamedIn = ({ items, otherPlan, references }: SetDesignerState): string =>
  [...items, ...(otherPlan?.items ?? [])]
    .map(({ prompt }) => named(prompt, (token) => references.find((photo) => photo.token === token)?.id))
    .join();

/** What a seller can do to the form. The number chooses among the possibilities. */
const STEPS: Record<string, (page: Page, chosen: number) => unknown> = {
  photo: (page, chosen) =>
    uploadSetReferences(
      page,
      [new File(['x'], `${chosen}.jpg`, { lastModified: 1 })],
      at(['product', 'reference'], chosen),
    ),
  removal: (page, chosen) => {
    const id = photoAt(page, chosen);
    const expected = photosNamedIn(page.state).replaceAll(`<${id}>`, '');
    removeReference(page, id);
    if (page.state.references.length > 0) expect(photosNamedIn(page.state)).toBe(expected);
  },
  role: (page, chosen) =>
    setReferenceRole(
      page,
      photoAt(page, chosen),
      at(Object.keys(SET_REFERENCE_ROLES) as SetReferenceRole[], chosen),
    ),
  prompt: (page, chosen) => editSetItem(page, (chosen % page.state.count) + 1, at(TEXTS, chosen)),
  manual: switchToManualPrompts,
  ratio: (page, chosen) =>
    page.edit({ ratio: at(setRatiosForModel(page.state.model, page.state.capabilities), chosen) }),
  model: (page, chosen) => changeSetModel(page, at(SET_MODELS, chosen)),
  resolution: (page, chosen) => page.edit({ resolution: at(resolutionsForModel(page.state.model), chosen) }),
  format: (page, chosen) => page.edit({ format: at(SET_FORMATS, chosen) }),
  count: (page, chosen) => changeSetCount(page, chosen + 1),
  mode: (page, chosen) => changeSetMode(page, at(SET_MODES, chosen)),
  analysis: (page) => void startSetAnalysis(page),
  // An analysis may arrive, which leaves the settings alone.
  wait: async (page) => {
    const before = settingsOf(page.state);
    await seconds(5);
    expect(settingsOf(page.state)).toEqual(before);
  },
};

const fileOf = ({ asset_id, url }: PlainRecord) => asset_id ?? url;

/** What the form shows of an image. */
const shown = ({ model, resolution, format, ratio, references, items }: SetDesignerState, index: number) => {
  const prompt = items.find((item) => item.index === index)?.prompt;
  return {
    model,
    ratio,
    resolution,
    format: choosesFormat(model) ? format : undefined,
    prompt: named(prompt, (token) => references.find((reference) => reference.token === token)?.fileName),
    photosOfOthers: [],
  };
};

/** The same of a request that was sent. */
const ordered = (request: PlainRecord, { references }: SetDesignerState) => {
  const photos = recordsIn(request.image_refs);
  const params = asPlainObject(request.params);
  return {
    model: request.model,
    ratio: request.aspect_ratio,
    resolution: request.model === 'image_gpt' ? '1K' : (params.size_tier ?? request.resolution),
    format: choosesFormat(request.model as SetModel) ? params.output_format : undefined,
    prompt: named(request.prompt, (token) => {
      const place = Number(token.slice('@图片'.length)) - 1;
      const photo = photos.find(({ placeholder }) => placeholder === token) ?? photos[place];
      return photo && fileOf(photo);
    }),
    photosOfOthers: photos
      .map(fileOf)
      .filter((file) => !references.some(({ fileName }) => fileName === file)),
  };
};

const hostCalls = {
  fileUrls: async (paths: string[]) => paths.map((path) => `orvx-local://${path}`),
  saveGeneratedImages: async ({ images }: { images: string[] }) => ({
    results: images.map((_image, index) => ({ index, ok: true, path: `/out/${index}`, error: '' })),
  }),
};

/** Completes the form and presses its button. Returns how many images were ordered. */
async function order(page: Page, sent: PlainRecord[]): Promise<number> {
  const { references, items } = page.state;
  if (!references.some(({ role }) => role === 'product')) await STEPS.photo?.(page, 0);
  for (const { index, prompt } of items) if (!prompt.trim()) editSetItem(page, index, `画面 ${index}`);
  const { state } = page;
  const { canGenerate, askedCount } = setFormStatus(state);
  void generateSet(page);
  await seconds(20);
  expect(sent).toHaveLength(canGenerate ? askedCount : 0);
  const indexes = sent.map(({ client_request_id: id }) => Number(/\d+$/.exec(String(id))?.[0]));
  expect(sent.map((request) => ordered(request, state))).toEqual(indexes.map((index) => shown(state, index)));
  return sent.length;
}

/** Presses 重新生成 beside an image, if that is what the button is called. */
async function redo(page: Page, sent: PlainRecord[], chosen: number): Promise<number> {
  const { state } = page;
  const index = (chosen % state.count) + 1;
  if (state.references.length === 0 || rowPromptOf(state, index) !== 'same') return 0;
  void redoSetImage(page, index);
  await seconds(20);
  expect(sent.map((request) => ordered(request, state))).toEqual(sent.map(() => shown(state, index)));
  return sent.length;
}

test('whatever was done to the form before, a press orders what it shows', async () => {
  const count = { ordered: 0, redone: 0 };
  const names = ['order', 'redo', 'restart', ...Object.keys(STEPS)];
  const steps = fc.array(fc.tuple(fc.constantFrom(...names), fc.nat(11)), { minLength: 5, maxLength: 25 });
  const walk = fc.asyncProperty(steps, async (middle) => {
    vi.stubGlobal('orvanta', hostCalls);
    const storage = memoryStorage(new Map([['orvx.default.output.root.v1', '/out']]));
    const { api, sent } = openService();
    const open = () => {
      openTestPage(storage);
      beginAccountScope({ actor_user_id: 7 });
      return openPage(api);
    };
    let page = open();
    for (const [step, chosen] of [['order', 0], ...middle, ['redo', 0], ['order', 0]] as const) {
      // Presses that follow at once are taken for a double click.
      await seconds(step === 'order' || step === 'redo' ? 5 : 0.1);
      sent.length = 0;
      if (step === 'order') count.ordered += await order(page, sent);
      else if (step === 'redo') count.redone += await redo(page, sent, chosen);
      else if (step === 'restart') {
        page.close();
        page = open();
      } else await STEPS[step]?.(page, chosen);
    }
    page.close();
  });
  await fc.assert(walk, { seed: 1, numRuns: 60 });
  expect(count.ordered).toBeGreaterThan(100);
  expect(count.redone).toBeGreaterThan(0);
});
