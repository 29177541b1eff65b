import { copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import type { LogEntry } from '../../service/http/RequestLog';
import type { ScenarioOrder } from '../../service/scenarios/ScenarioBook';
import type { TestClient } from './launchClient';

const axeSource = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8');

/** The workbench's default and minimum size. */
const WINDOW_SIZES = [
  { width: 1440, height: 900 },
  { width: 1100, height: 720 },
];

/**
 * The steps that client tests share. The client is looked up at each use, so a test file can take them before it
 * starts one: `const { button, order } = drive(() => client);`
 */
export function drive(current: () => TestClient) {
  const page = () => current().page;
  const button = (name: string | RegExp) => page().getByRole('button', { name, exact: true });
  /** Hidden pages stay mounted, so a plain selector would match in them too. */
  const inPage = (selector = '') => page().locator(`main > :not([hidden]) ${selector}`);

  return {
    button,
    inPage,

    /** Opens a page by its label in the side navigation, unfolding its group first. */
    async openPage(label: string): Promise<void> {
      const navigation = page().getByRole('navigation', { name: '功能导航' });
      const entry = page().getByTitle(label, { exact: true });
      const target = navigation.locator(entry).first();
      await target.waitFor({ state: 'attached' });
      if (!(await target.isVisible())) {
        await navigation.locator('details', { has: entry }).locator('summary').first().click();
      }
      await target.click();
      // A page's code loads when it is first opened.
      await inPage('> p')
        .getByText(/^正在加载 .*\.\.\.$/)
        .waitFor({ state: 'detached' });
    },

    /** Opens a row of `developmentScreens`. */
    openDevelopmentPage: (name: string, businessMode = 'domestic') =>
      page().evaluate(`openDevelopmentPage(${JSON.stringify(name)}, ${JSON.stringify(businessMode)})`),

    /** Gives files to a file input of the visible page. */
    chooseFiles: (paths: string[], input = 0) => inPage('input[type=file]').nth(input).setInputFiles(paths),

    /** Copies of a picture. Unlike files made of bytes, they have the same date each time that they are chosen. */
    copies: (path: string, names: string[]): string[] =>
      names.map((name) => {
        const copy = join(current().root, name);
        if (!existsSync(copy)) copyFileSync(path, copy);
        return copy;
      }),

    /** Orders a scenario from the practice service. */
    order: (name: string, more: Omit<ScenarioOrder, 'name'> = {}) =>
      current().control('POST', '/scenarios', { name, ...more }),

    /** The requests that reached the practice service, optionally only those under a path. */
    requests: (pathPrefix = '') => requestLog(current(), pathPrefix),

    /** Matching paths below the results folder, relative to it. Files that are still being written are left out. */
    savedFiles(pattern = /\.\w+$/): string[] {
      const folder = join(current().home, 'Pictures');
      const names = existsSync(folder) ? visibleEntries(folder) : [];
      return names.filter((name) => pattern.test(name)).sort();
    },

    async axeViolations(): Promise<string[]> {
      await page().evaluate(axeSource);
      // In the middle of a fade, axe would measure colours that nobody is left with. Some begin only while it measures.
      await page().evaluate(() => {
        const still = new CSSStyleSheet();
        still.replaceSync('*, ::before, ::after { transition: none !important }');
        document.adoptedStyleSheets.push(still);
        for (const animation of document.getAnimations())
          if (animation.effect?.getComputedTiming().endTime !== Number.POSITIVE_INFINITY) animation.finish();
      });
      const { violations } = await page().evaluate(() =>
        (globalThis as unknown as { axe: typeof import('axe-core') }).axe.run(),
      );
      await page().evaluate(() => document.adoptedStyleSheets.pop());
      return violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`));
    },

    /** Visible, enabled controls that the Tab key never reaches. */
    async unreachableControls(): Promise<string[]> {
      await page().evaluate(() => {
        (document.activeElement as HTMLElement | null)?.blur();
        const reached = new Set<EventTarget | null>();
        document.addEventListener('focusin', ({ target }) => reached.add(target));
        Object.assign(globalThis, { reached });
      });
      // Tab stops at a radio group once; the arrow keys reach its other buttons.
      const controls =
        'button, input:not([type=radio]:not(:checked)), select, textarea, summary, a[href], [tabindex="0"]';
      const count = await page().locator(controls).count();
      for (let press = 0; press < count + 20; press += 1) {
        await page().keyboard.press('Tab');
        // The Tab key stops in a group once, and the arrow keys go on to its other buttons.
        for (let left = await page().evaluate(buttonsAhead); left > 0; left -= 1)
          await page().keyboard.press('ArrowDown');
      }
      // Closes a menu that the last press opened: its entries are new elements each time.
      await page().evaluate(() => (document.activeElement as HTMLElement | null)?.blur());
      return page().evaluate((selector) => {
        const { reached } = globalThis as unknown as { reached: Set<EventTarget> };
        return [...document.querySelectorAll<HTMLElement>(selector)]
          .filter((control) => control.checkVisibility() && !control.closest('[aria-hidden="true"]'))
          .filter(
            (control) => control.tabIndex >= 0 && !control.matches(':disabled') && !reached.has(control),
          )
          .map((control) => control.outerHTML.slice(0, 120));
      }, controls);
    },

    /** With `ORVX_SHOTS` set to a folder, writes `NAME-1440.png` and `NAME-1100.png` there; otherwise does nothing. */
    async screenshots(name: string): Promise<void> {
      const folder = process.env.ORVX_SHOTS;
      if (!folder) return;
      // Smallest first, so that the page is left at its default size.
      for (const size of [...WINDOW_SIZES].reverse()) {
        const path = join(folder, `${name}-${size.width}.png`);
        mkdirSync(dirname(path), { recursive: true });
        await page().setViewportSize(size);
        await page().evaluate(
          () => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))),
        );
        await page().screenshot({ path, animations: 'disabled' });
      }
    },
  };
}

/** Runs in the page: how many buttons of its group follow the focused one, if any of them wasn't reached yet. */
function buttonsAhead(): number {
  const { activeElement } = document;
  const { reached } = globalThis as unknown as { reached: Set<EventTarget> };
  const buttons = [...(activeElement?.closest('[data-one-stop]')?.querySelectorAll('button, summary') ?? [])];
  const ahead = buttons
    .slice(buttons.indexOf(activeElement as Element) + 1)
    .filter((button) => button.checkVisibility() && !button.matches(':disabled'));
  return ahead.every((button) => reached.has(button)) ? 0 : ahead.length;
}

export async function requestLog(client: TestClient, pathPrefix = ''): Promise<LogEntry[]> {
  const { entries } = (await client.control('GET', '/log')) as { entries: LogEntry[] };
  return entries.filter(({ path }) => path.startsWith(pathPrefix));
}

/** Never enters a hidden folder: the host removes its temporary ones at any moment. */
const visibleEntries = (folder: string): string[] =>
  readdirSync(folder, { withFileTypes: true })
    .filter(({ name }) => !name.startsWith('.'))
    .flatMap((entry) => [
      entry.name,
      ...(entry.isDirectory() ? visibleEntries(join(folder, entry.name)) : []).map((name) =>
        join(entry.name, name),
      ),
    ]);
