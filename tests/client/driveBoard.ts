import type { Locator } from 'playwright-core';
import type { CanvasDocument, CanvasGroup, CanvasPoint } from '../../contracts/canvas/CanvasDocument';
import { drive } from './drive';
import type { TestClient } from './launchClient';

/** The body of the practice service's `POST /canvases`. */
export interface CanvasSeed {
  title: string;
  viewport?: { x: number; y: number; zoom: number };
  nodes: object[];
  edges?: (number | string)[][];
}

export const seedNode = (
  node_type: string,
  title: string,
  position_x: number,
  position_y: number,
  more = {},
) => ({
  node_type,
  title,
  position_x,
  position_y,
  ...more,
});

/** Cards in rows around the origin, alternately text and picture, each connected to its right neighbour. */
export function gridCanvas(count: number, columns: number): CanvasSeed {
  const rows = Math.ceil(count / columns);
  const nodes = Array.from({ length: count }, (_, index) => {
    const x = ((index % columns) - Math.floor(columns / 2)) * 420;
    const y = (Math.floor(index / columns) - Math.floor(rows / 2)) * 300;
    return index % 2 === 0
      ? seedNode('markdown', `卡片 ${index}`, x, y, {
          payload: { markdown: '陶土色磨砂瓶身，黄铜色滴管盖。' },
        })
      : seedNode('image', `卡片 ${index}`, x, y, { media: '精华瓶' });
  });
  const edges = nodes.flatMap((_, index) => (index % columns > 0 ? [[index - 1, index]] : []));
  return { title: `${count} 张卡片`, nodes, edges };
}

/** Presses the card itself: its ports, which show under the pointer, reach 40 px into it. */
export const selectCard = (card: Locator) => card.click({ position: { x: 60, y: 60 } });

/** Steps on the board of a canvas, taken with the real pointer. */
export function driveBoard(current: () => TestClient) {
  const { button, openPage } = drive(current);
  const page = () => current().page;

  async function pointIn(target: Locator, across = 0.5, down = 0.5): Promise<CanvasPoint> {
    const box = await target.boundingBox();
    if (!box) throw new Error(`Not on screen: ${target}`);
    return { x: box.x + box.width * across, y: box.y + box.height * down };
  }

  return {
    pointIn,
    card: (title: string) => page().getByRole('article', { name: title, exact: true }),

    /** Answers the id. The list page shows the canvas when it next loads. */
    async seedCanvas(seed: CanvasSeed): Promise<string> {
      return ((await current().control('POST', '/canvases', seed)) as { id: string }).id;
    },

    /** The canvas as the service holds it. */
    storedCanvas: (id: string) =>
      current().control('GET', `/canvases/${id}`) as Promise<CanvasDocument & { groups: CanvasGroup[] }>,

    /** From any page, or from the editor of another canvas. */
    async openCanvas(title: string): Promise<void> {
      if (await button('返回画布').isVisible()) await button('返回画布').click();
      else await openPage('创作画布');
      await button(`打开画布：${title}`).click();
      await page()
        .getByText(/已用 \d/)
        .waitFor();
    },

    async drag(from: CanvasPoint, to: CanvasPoint): Promise<void> {
      const { mouse } = page();
      await mouse.move(from.x, from.y);
      await mouse.down();
      await mouse.move(to.x, to.y, { steps: 4 });
      await mouse.up();
    },
  };
}
