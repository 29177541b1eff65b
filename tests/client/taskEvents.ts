import type { Page } from 'playwright-core';

/** Mounts every page of the side navigation, and returns to the first. */
export async function mountEveryPage(page: Page): Promise<void> {
  const entries = await page.locator('nav[aria-label="功能导航"] details button').all();
  // Dispatched, so that neither a folded group nor a page's dialog is in the way.
  for (const entry of [...entries, ...entries.slice(0, 1)]) await entry.dispatchEvent('click');
  await page.waitForFunction(
    () => !/正在加载 .*\.\.\./.test(document.querySelector('main')?.textContent ?? ''),
  );
}

/**
 * Stores a full list of finished tasks of several pages, all changed, and announces it. Returns the milliseconds until
 * the page had rendered.
 */
export const fireTaskEvent = (page: Page): Promise<number> =>
  page.evaluate(async () => {
    const pages = ['multi_image', 'white', 'hot_clone', 'sku_image', 'buyer_show', 'outfit_batch'];
    const now = new Date().toISOString();
    const tasks = Array.from({ length: 120 }, (_, index) => ({
      id: `event-${index}`,
      businessMode: 'domestic',
      page: pages[index % pages.length],
      workspace: '图片生成',
      title: `任务 ${performance.now()}`,
      status: '已完成',
      resultImages: [`${location.origin}/showcase/v6/mug.jpg?${index}`],
      createdAt: now,
      updatedAt: now,
    }));
    localStorage.setItem('orvx.generation.tasks.v2:account:actor-1001', JSON.stringify(tasks));
    const started = performance.now();
    dispatchEvent(new Event('orvx-task-store-change'));
    // React renders for external stores in a microtask, and for other state in the next task.
    const { port1, port2 } = new MessageChannel();
    await new Promise((done) => {
      port1.onmessage = done;
      port2.postMessage(null);
    });
    return performance.now() - started;
  });
