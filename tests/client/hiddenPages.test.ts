/*
 * Measures what pages cost while they are out of view, with two recorders set up in `beforeAll`.
 * `requested` collects the paths the page fetches, which `loadedParts` turns into names of page
 * folders and engines; `recordRenders` notes inside the page which children of `main` React worked
 * on, and `takeRendered` reads and empties that set. The tests share one client and `requested`
 * only grows, so the check of the first page has to run before other pages are opened.
 */
import './ownDisplay';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { featureArt } from '../../pages/workbench/features/featureArt';
import { drive } from './drive';
import { dist, launchClient, type TestClient } from './launchClient';
import { signIn } from './signIn';
import { fireTaskEvent, mountEveryPage } from './taskEvents';

interface Fiber {
  child: Fiber | null;
  sibling: Fiber | null;
  alternate: Fiber | null;
  flags: number;
  stateNode: unknown;
}

/** Runs in the page before React loads: notes, through its developer-tools hook, which pages each commit rendered. */
function recordRenders(): void {
  const rendered = new Set<string>();
  // The lowest bit of a fiber's `flags`, which React sets when a component has really rendered and
  // was not skipped.
  const PERFORMED_WORK = 1;
  const visit = (fiber: Fiber, outer: string) => {
    const node = fiber.stateNode;
    const isPage = node instanceof HTMLElement && node.parentElement?.matches('main');
    // A direct child of `main` starts a new place, and everything below inherits it through
    // `outer`. Fibers above the pages keep the empty string and are not recorded. A hidden page
    // adds the start of its text, so that a failure names it.
    const place = isPage ? (node.hidden ? `hidden: ${node.textContent.slice(0, 20)}` : 'shown') : outer;
    if (place && fiber.flags & PERFORMED_WORK) rendered.add(place);
    // When React skips a subtree it keeps the same child as the alternate, and the flags below are
    // left from an earlier commit. Going on would report old renders. On a first mount there is no
    // alternate, so the children are visited.
    if (fiber.child === fiber.alternate?.child) return;
    for (let child = fiber.child; child; child = child.sibling) visit(child, place);
  };
  const hook = {
    supportsFiber: true,
    inject: () => 1,
    onCommitFiberRoot: (_: number, root: { current: Fiber }) => visit(root.current, ''),
  };
  // React looks for this global while it loads, so the hook must be in place before that;
  // assigning it later would record nothing.
  Object.assign(globalThis, { __REACT_DEVTOOLS_GLOBAL_HOOK__: hook, rendered });
}

const takeRendered = () =>
  client.page.evaluate(() => {
    const { rendered } = globalThis as unknown as { rendered: Set<string> };
    const places = [...rendered];
    rendered.clear();
    return places;
  });

const requested = new Set<string>();

/** What the page has loaded beside the frame's own code: folders of pages, and any other script, model or engine. */
function loadedParts(): string[] {
  const sources: Record<string, string[]> = JSON.parse(readFileSync(join(dist, 'pages/.modules'), 'utf8'));
  const frame =
    /^pages\/(ui|base|api|tasks|workbench|templates\/store)\/|(templateLock|conversationStorageKey|forgetFinishedWork|lastPress)\.ts$/;
  // Drops the root path, styles, fonts, images and paths under `/-/`. Another path is replaced by
  // the folders of its sources outside the frame; one that the module list doesn't know stays as
  // it is and so shows up in the result.
  const parts = [...requested]
    .filter((path) => !/(^\/|\.(css|woff2|png|jpg|webp|svg|ico))$|^\/-\//.test(path))
    .flatMap(
      (path) =>
        sources[path]
          ?.filter((source) => !frame.test(source))
          .flatMap((source) => /^pages\/[^/]+(?=\/)|mediabunny|mediapipe|elkjs/.exec(source) ?? []) ?? path,
    );
  return [...new Set(parts)].sort();
}

let client: TestClient;
const { button, inPage, openPage, order, savedFiles } = drive(() => client);
beforeAll(async () => {
  client = await launchClient();
  await client.control('POST', '/notices', { title: '爆款复刻上新', action_page: 'hot_clone' });
  // Listener and init script both come before the reload, because the first load happened without
  // them. After the reload the record covers the start page from its first request.
  client.page.on('request', (request) => {
    const { protocol, pathname } = new URL(request.url());
    if (protocol === 'http:') requested.add(pathname);
  });
  await client.page.addInitScript(recordRenders);
  await client.page.reload();
  await signIn(client);
});
afterAll(() => client?.close());

test('the first page loads no code, model or engine of another page', async () => {
  // The last thing that the workbench fetches by itself.
  const pictures = Object.values(featureArt).flatMap(({ pictures }) => pictures);
  await expect.poll(() => pictures.filter(({ file }) => !requested.has(`/showcase/v6/${file}`))).toEqual([]);
  // Gives work that the page has put off to idle time a chance to run, for two seconds at most, so
  // that a late preload is caught as well.
  await client.page.evaluate(() => new Promise((done) => requestIdleCallback(done, { timeout: 2000 })));
  expect(loadedParts()).toEqual([]);
  // The maps list the libraries mapped into the process, so this shows that sharp's native library
  // hasn't been loaded just by starting.
  expect(readFileSync(`/proc/${client.pid}/maps`, 'utf8')).not.toContain('libvips');
});

test('a task that ends while its page is hidden is saved, and its cards are current on return', async () => {
  await openPage('图片生成');
  await client.page.getByRole('textbox', { name: '生成提示词' }).fill('窗边的杯子');
  await button('增加生成张数').click();
  await order('finishAfter', { value: 3 });
  await button('立即生成图片').click();
  await button('我的账号').click();
  await expect.poll(() => savedFiles()).toHaveLength(2);
  await openPage('图片生成');
  await expect.poll(() => inPage('article img').count()).toBe(2);
  await inPage().getByText('本地处理完成，已拆分为独立图片任务').waitFor();
  // Folders that more than one page may bring along. Without them, the two pages opened so far
  // must be the whole list.
  const shared = ['pages/forms', 'pages/library', 'pages/templates'];
  expect(loadedParts().filter((part) => !shared.includes(part))).toEqual(['pages/account', 'pages/image']);
});

test('with every page mounted, a task event renders only the shown one', async () => {
  await button('通知').click();
  await client.page.getByText('爆款复刻上新').click();
  await mountEveryPage(client.page);
  expect(await client.page.locator('main > [hidden]').count()).toBeGreaterThan(10);
  // Repeated until the pages have finished loading; one that follows the event would show every time.
  await expect
    .poll(async () => {
      // Empties the set first, so that what is read after the event doesn't include renders from
      // before it.
      await takeRendered();
      await fireTaskEvent(client.page);
      return takeRendered();
    })
    .toEqual(['shown']);
});
