import { readFile, writeFile } from 'node:fs/promises';
import sharp from 'sharp';
import type { Size } from '../drawing/canvasFor';
import { chooseScene, type Scene } from '../drawing/chooseScene';
import { drawScene } from '../drawing/drawScene';
import { tileLabel } from '../drawing/labels';
import type { OwedFile } from '../state/Files';
import { ffmpeg, MP4 } from './ffmpeg';

export interface VideoPlan {
  /** Chooses the product that is shown. */
  prompt: string;
  /** Such as "9:16"; anything else gives 16:9. */
  ratio: string;
  seconds: number;
}

/** Videos are small whatever resolution was asked for, so that tests stay fast. */
const SHORT_SIDE = 360;
const MOST_CACHED = 100;

const cache = new Map<string, Promise<Buffer>>();

/**
 * A real MP4 with sound, a seconds counter and a progress bar, rendered when it is first downloaded. Pass it to
 * `files.promiseFile`, or in the `files` of a task order.
 */
export function videoFile({ prompt, ratio, seconds }: VideoPlan): OwedFile {
  const size = sizeFor(ratio);
  const scene = chooseScene(
    { ...size, prompt, workflow: 'video', number: 1, format: 'jpeg', grid: null },
    size,
  );
  const key = JSON.stringify([scene, size, seconds]);
  return {
    name: 'video.mp4',
    async write(path) {
      const cached = cache.get(key);
      if (cached) return writeFile(path, await cached);
      if (cache.size >= MOST_CACHED) cache.clear();
      const rendered = render(scene, size, seconds, path);
      cache.set(key, rendered);
      rendered.catch(() => cache.delete(key));
      await rendered;
    },
  };
}

function sizeFor(ratio: string): Size {
  const [across = 16, down = 9] = /^([1-9]\d?):([1-9]\d?)$/.exec(ratio)?.slice(1).map(Number) ?? [];
  // H.264 needs even sides.
  const side = (share: number) => 2 * Math.round((SHORT_SIDE * share) / Math.min(across, down) / 2);
  return { width: side(across), height: side(down) };
}

async function render(scene: Scene, size: Size, seconds: number, path: string): Promise<Buffer> {
  const still = await (await drawScene(scene, size)).jpeg().toBuffer();
  const frames = await Promise.all(
    Array.from({ length: Math.ceil(seconds) }, (_, second) =>
      sharp(still)
        .composite([{ input: tileLabel(second + 1, size), gravity: 'northwest' }])
        .jpeg()
        .toBuffer(),
    ),
  );
  const graph = [
    `color=white:s=${size.width}x4:r=24[bar]`,
    `[0]fps=24[stills]`,
    `[stills][bar]overlay=x='w*(t/${seconds}-1)':y=H-h`,
    'sine=frequency=330:beep_factor=2:sample_rate=22050,volume=0.4',
  ];
  const input = ['-f', 'image2pipe', '-c:v', 'mjpeg', '-framerate', '1', '-i', 'pipe:0'];
  await ffmpeg(
    [...input, '-filter_complex', graph.join(';'), '-t', String(seconds), ...MP4, path],
    Buffer.concat(frames),
  );
  return readFile(path);
}
