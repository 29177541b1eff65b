import * as fc from 'fast-check';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SET_FORMATS, SET_MODELS, setRatiosForModel } from '../../contracts/ecommerce-set/setModels';
import { SET_MODES } from '../../contracts/ecommerce-set/setModes';
import { SET_REFERENCE_ROLES, type SetReferenceRole } from '../../contracts/ecommerce-set/setReferences';
import { type PlainRecord, recordsIn } from '../../contracts/values/records';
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

/** What a seller can do to the form. The number chooses among the possibilities. */
const STEPS: Record<string, (page: Page, chosen: number) => unknown> = {
  photo: (page, chosen) =>
    uploadSetReferences(
      page,
      [new File(['x'], `${chosen}.jpg`, { lastModified: 1 })],
      at(['product', 'reference'], chosen),
    ),
  removal: (page, chosen) => removeReference(page, photoAt(page, chosen)),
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
  format: (page, chosen) => page.edit({ format: at(SET_FORMATS, chosen) }),
  count: (page, chosen) => changeSetCount(page, chosen + 1),
  mode: (page, chosen) => changeSetMode(page, at(SET_MODES, chosen)),
  analysis: (page) => void startSetAnalysis(page),
  wait: () => seconds(5),
};

/** A text with the names of the pictures that it speaks of. */
const named = (text: unknown, nameOf: (token: string) => unknown): string =>
  String(text).replace(/@图片\d+/g, (token) => `<${nameOf(token)}>`);

const shown = ({ model, ratio, references, items }: SetDesignerState, index: number) => {
  const prompt = items.find((item) => item.index === index)?.prompt;
  return {
    index,
    model,
    ratio,
    prompt: named(prompt, (token) => references.find((reference) => reference.token === token)?.fileName),
  };
};

const ordered = (request: PlainRecord) => {
  const references = recordsIn(request.image_refs);
  const fileOf = ({ asset_id, url }: PlainRecord) => asset_id ?? url;
  return {
    index: Number(/\d+$/.exec(String(request.client_request_id))?.[0]),
    model: request.model,
    ratio: request.aspect_ratio,
    prompt: named(request.prompt, (token) => {
      const reference =
        references.find(({ placeholder }) => placeholder === token) ??
        references[Number(token.slice('@图片'.length)) - 1];
      return reference && fileOf(reference);
    }),
  };
};

test('whatever was done to the form before, a press orders what it shows', async () => {
  let orders = 0;
  const steps = fc.array(fc.tuple(fc.constantFrom('press', 'restart', ...Object.keys(STEPS)), fc.nat(11)), {
    minLength: 5,
    maxLength: 25,
  });
  await fc.assert(
    fc.asyncProperty(steps, async (walk) => {
      const storage = memoryStorage(new Map([['orvx.default.output.root.v1', '/out']]));
      vi.stubGlobal('orvanta', {
        fileUrls: async (paths: string[]) => paths.map((path) => `orvx-local://${path}`),
        saveGeneratedImages: async ({ images }: { images: string[] }) => ({
          results: images.map((_image, index) => ({ index, ok: true, path: `/out/${index}`, error: '' })),
        }),
      });
      const { api, sent } = openService();
      const open = () => {
        openTestPage(storage);
        beginAccountScope({ actor_user_id: 7 });
        return openPage(api);
      };
      let page = open();
      await seconds(1);
      for (const [step, chosen] of [...walk, ['press', 0] as const]) {
        if (step === 'restart') {
          page.close();
          page = open();
        } else if (step === 'press') {
          await seconds(5);
          const { references, items } = page.state;
          if (!references.some(({ role }) => role === 'product')) await STEPS.photo?.(page, 0);
          for (const { index, prompt } of items)
            if (!prompt.trim()) editSetItem(page, index, `画面 ${index}`);
          const { state } = page;
          const { canGenerate, askedCount } = setFormStatus(state);
          sent.length = 0;
          void generateSet(page);
          await seconds(20);
          orders += sent.length;
          expect(sent).toHaveLength(canGenerate ? askedCount : 0);
          expect(sent.map(ordered)).toEqual(sent.map((request) => shown(state, ordered(request).index)));
        } else await STEPS[step]?.(page, chosen);
        await seconds(0.1);
      }
      page.close();
    }),
    { numRuns: 60 },
  );
  expect(orders).toBeGreaterThan(100);
});
