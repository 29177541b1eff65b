import type { Page } from 'playwright-core';
import { driveBoard, gridCanvas } from '../client/driveBoard';
import { launchClient, type TestClient } from '../client/launchClient';
import { signIn } from '../client/signIn';
import { type Comparison, inTurn } from './inTurn';

type Gesture = 'pan' | 'zoom' | 'drag';

/** Where the world's origin, and with it the corner of a picture card, is drawn. */
const ORIGIN = { x: 700, y: 420 };

/**
 * Mean frame time with 5,000 cards against 10, over a pan, a zoom and a drag of equal length. Frames never come faster
 * than the display refreshes, so 1 means that the large board drops no more of them than the small one.
 */
export async function compareBoards(zoom: number): Promise<Comparison> {
  const [few, many] = [await launchClient(), await launchClient()];
  try {
    await openBoard(few, 10, 3, zoom);
    await openBoard(many, 5000, 70, zoom);
    return await inTurn(
      18,
      () => frameTime(few.page, zoom),
      () => frameTime(many.page, zoom),
    );
  } finally {
    await Promise.all([few.close(), many.close()]);
  }
}

async function openBoard(client: TestClient, count: number, columns: number, zoom: number) {
  const { seedCanvas, openCanvas } = driveBoard(() => client);
  const seed = { ...gridCanvas(count, columns), viewport: { ...ORIGIN, zoom } };
  await signIn(client);
  await seedCanvas(seed);
  await openCanvas(seed.title);
  await client.page.getByRole('button', { name: '小地图' }).click();
}

async function frameTime(page: Page, zoom: number): Promise<number> {
  const { mouse } = page;
  const onCard = { x: ORIGIN.x + 160 * zoom, y: ORIGIN.y + 190 * zoom };
  // Above the panel that a selected card opens beside it.
  const betweenCards = { x: ORIGIN.x - 50 * zoom, y: ORIGIN.y + 20 * zoom };
  const times: number[] = [];
  for (const gesture of ['pan', 'zoom', 'drag'] as const) {
    const start = gesture === 'pan' ? betweenCards : onCard;
    const button = gesture === 'pan' ? 'middle' : 'left';
    await page.locator('[data-canvas-viewport-moving="false"]').waitFor();
    await mouse.move(start.x, start.y);
    if (gesture !== 'zoom') await mouse.down({ button });
    times.push(await page.evaluate(playGesture, { gesture, start }));
    if (gesture !== 'zoom') await mouse.up({ button });
  }
  if (process.env.BENCH_DETAILS) console.log(times.map((time) => time.toFixed(1)).join(' '));
  return times.reduce((sum, time) => sum + time) / times.length;
}

/** Runs in the page: one input event a frame, ending where it began. Answers the mean frame time. */
async function playGesture({ gesture, start }: { gesture: Gesture; start: { x: number; y: number } }) {
  const frames = 64;
  const board = document.querySelector('[data-canvas-zoom-lod]');
  if (!board) throw new Error('There is no board');
  const watched = gesture === 'drag' ? 'article[data-moving="true"]' : '[style*="translate3d"]';
  const styles = new Set<unknown>();
  await new Promise(requestAnimationFrame);
  const began = performance.now();
  for (let frame = 1; frame <= frames; frame++) {
    const angle = (frame / frames) * 2 * Math.PI;
    const reach = gesture === 'zoom' ? 0 : gesture === 'pan' ? 500 : 250;
    const at = {
      bubbles: true,
      clientX: start.x + Math.round(Math.sin(angle) * reach),
      clientY: start.y + Math.round(Math.sin(2 * angle) * reach * 0.4),
    };
    board.dispatchEvent(
      gesture === 'zoom'
        ? new WheelEvent('wheel', { ...at, deltaY: (frame - 1) % 8 < 4 ? -100 : 100 })
        : new PointerEvent('pointermove', { ...at, pointerId: 1, buttons: 1 }),
    );
    await new Promise(requestAnimationFrame);
    styles.add(board.querySelector(watched)?.getAttribute('style'));
  }
  if (styles.size < 4) throw new Error(`The ${gesture} moved nothing`);
  return (performance.now() - began) / frames;
}
