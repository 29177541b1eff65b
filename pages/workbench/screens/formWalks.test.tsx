// @vitest-environment happy-dom
import { act, createElement } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import type { PageKey } from '../../../contracts/values/pages';
import type { PlainRecord } from '../../../contracts/values/records';
import capabilities from '../../../service/capabilities/generation-v2.json';
import { rememberDefaultOutputRoot } from '../../api/outputFolders';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { storedTask } from '../../tasks/records/generationTaskStore';
import { requestKey } from '../../tasks/records/requestKey';
import type { ScreenProps } from '../ScreenProps';
import { screenFor } from './screens';

vi.mock('../../api/uploads/uploads', () => ({
  uploadFiles: async (_: unknown, files: File[]) => files.map(({ name }) => `https://files.example/${name}`),
}));

// Also while the page is taken away, after the test.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const session = { access_token: 't', actor_user_id: 1 };

/** Every request that the service was asked for since the last press, and the folder of its files. */
const asked = new Set<string>();

/** Refuses it, so that the next press orders everything again. */
function refuse(payload: PlainRecord): never {
  const submitMethod = payload.model === 'image_gpt_2_5' ? 'generation-v2' : 'generation';
  const [folder] = /^\/\w+/.exec(storedTask(String(payload.client_request_id))?.outputDir ?? '') ?? [];
  asked.add(`${requestKey(() => ({ submitMethod, payload }))} in ${folder}`);
  throw new ApiRequestError(422, {});
}

const calls: Record<string, unknown> = {
  getGenerationV2Capabilities: async () => capabilities,
  quoteGeneration: async () => ({ allowed: true, estimated_points: 1 }),
  // A request with an id is about to be sent, and one without it only shows its price.
  quoteGenerationV2: async (body: PlainRecord) =>
    body.client_request_id ? refuse(body) : { estimated_points: 1 },
};
const apiClient = new Proxy(calls, {
  get: (known, name: string) =>
    known[name] ?? (async (body: PlainRecord) => (name.startsWith('submit') ? refuse(body) : {})),
}) as unknown as ScreenProps['apiClient'];

type Control = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement | HTMLButtonElement;
const CONTROLS = 'select, textarea, input:not([type=file]), [role=radio], button[aria-pressed]';
const PAID = /^(开始|继续|重试).*生成|^(重新)?生成 (SKU 图|4 张)/;

const all = <Kind extends Element>(selector: string) => [...document.querySelectorAll<Kind>(selector)];
const labelOf = ({ labels, textContent }: Control): string => labels?.[0]?.textContent || textContent || '';

/** Several buttons for one choice go by the name of their group. */
const nameOf = (control: Control): string =>
  control.closest('[role=radiogroup], fieldset:has([aria-pressed])')?.getAttribute('aria-label') ||
  (control.type === 'radio' && control.name) ||
  control.getAttribute('aria-label') ||
  labelOf(control);

const isToggle = (control: Control) => control.matches('button, [type=radio], [type=checkbox]');
const isOn = (control: Control) => control.matches(':checked, [aria-checked=true], [aria-pressed=true]');
const enteredIn = (control: Control) =>
  isToggle(control) ? isOn(control) && labelOf(control) : control.value;

/** What else the user can enter. */
function choicesOf(control: Control): string[] {
  if (control.matches(':disabled, [readonly]')) return [];
  if (isToggle(control)) return isOn(control) && !control.matches('[type=checkbox]') ? [] : ['click'];
  const options = control.value.startsWith('/') ? ['/one', '/two'] : ['', '3', '4'];
  const offered =
    control instanceof HTMLSelectElement
      ? [...control.options].filter(({ disabled }) => !disabled).map(({ value }) => value)
      : options;
  return offered.filter((value) => value !== control.value);
}

const pass = (milliseconds: number) =>
  act(async () => void (await vi.advanceTimersByTimeAsync(milliseconds)));

const enter = (control: Control, value: string) =>
  act(async () => {
    if (isToggle(control)) return control.click();
    // Past React, which would take the new value for the one that it has set.
    Object.getOwnPropertyDescriptor(Object.getPrototypeOf(control), 'value')?.set?.call(control, value);
    control.dispatchEvent(new Event(control.matches('select') ? 'change' : 'input', { bubbles: true }));
  });

async function openWithPhotos(page: PageKey): Promise<void> {
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  onTestFinished(() => act(async () => root.unmount()));
  const props = { page, title: page, businessMode: 'domestic', apiClient, session, active: true };
  await act(async () => root.render(createElement(screenFor(page), props as ScreenProps)));
  const emptyInput = () => all<HTMLInputElement>('input[type=file]').find(({ files }) => !files?.length);
  // Its code is loaded first.
  while (!emptyInput()) await pass(100);
  for (let input = emptyInput(); input; input = emptyInput()) {
    const names = input.multiple ? ['a.png', 'b.png', 'c.png'] : ['a.png'];
    const files = names.map((name) => new File([name], name, { type: 'image/png' }));
    Object.defineProperty(input, 'files', { value: files });
    const chosen = input;
    await act(async () => void chosen.dispatchEvent(new Event('change', { bubbles: true })));
  }
}

/** What is ordered, in any order. */
async function press(): Promise<string> {
  asked.clear();
  const buttons = all<HTMLButtonElement>('button:not(:disabled, [aria-disabled=true])');
  await act(async () => buttons.find(({ textContent }) => PAID.test(textContent))?.click());
  await pass(5_000);
  return [...asked].sort().join();
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('orvanta', {});
  openTestPage();
  beginAccountScope(session);
  rememberDefaultOutputRoot('/out');
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test.each<[page: PageKey, others?: RegExp]>([
  ['white'],
  ['hot_clone'],
  // The type of a batch brings another form.
  ['batch', /类型$/],
  ['sku_image'],
  // The comment is ordered once the pictures are there.
  ['buyer_show', /评语$/],
  // Two rows are enough.
  ['buyer_show_batch', / 3$/],
])(
  'whatever is changed in the form of %s, its next press orders what it shows',
  async (page, others = /^$/) => {
    let seed = 2;
    function draw<Item>(items: readonly Item[]): Item {
      seed = (seed * 48_271) % 2_147_483_647;
      return items[seed % items.length] as Item;
    }
    await openWithPhotos(page);
    const controls = () => all<Control>(CONTROLS).filter((control) => !/筛选$/.test(nameOf(control)));
    const shown = () => JSON.stringify(controls().map((control) => [nameOf(control), enteredIn(control)]));

    const orders = new Map<string, string>();
    /** Whether a change of the control has changed the order. Some count only with certain others. */
    const counts = new Map<string, boolean>();
    const idle = () => [...counts.keys()].filter((name) => !counts.get(name));
    let [last, before] = ['', await press()];
    for (let step = 0; step < 20 || (step < 150 && idle().length > 0); step += 1) {
      const usable = controls().filter(
        (control) => choicesOf(control).length > 0 && !others.test(nameOf(control)),
      );
      for (const control of usable) counts.set(nameOf(control), counts.get(nameOf(control)) ?? false);
      const untried = usable.filter((control) => !counts.get(nameOf(control)));
      // The same one again often brings back an earlier form.
      const next = [usable, usable.filter((control) => nameOf(control) === last), untried, untried, untried];
      const control = draw(draw(next.filter(({ length }) => length > 0)));
      last = nameOf(control);
      const { value } = control;
      await enter(control, draw(choicesOf(control)));
      const form = shown();
      const order = await press();
      if (order) {
        expect([form, order]).toEqual([form, orders.get(form) ?? order]);
        orders.set(form, order);
      }
      if (order && before && order !== before) counts.set(last, true);
      // Without a field that it needs, the form orders nothing.
      if (before && !order) await enter(control, value);
      else before = order;
    }
    expect(idle()).toEqual([]);
  },
);
