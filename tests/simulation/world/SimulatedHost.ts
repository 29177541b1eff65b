import type { ApiRequestPayload, BridgeHttpResult } from '../../../contracts/bridge/cloudChannels';
import type {
  SavedImageResult,
  SaveGeneratedImagesRequest,
  SaveGeneratedImagesResult,
  SliceGeneratedImageRequest,
} from '../../../contracts/bridge/resultChannels';
import { recordsSaved } from '../../../host/cloud/recordsSaved';
import type { Chance } from './Chance';
import { noAnswer, type SimulatedNetwork } from './SimulatedNetwork';
import type { SimulatedService } from './SimulatedService';
import type { SimulatedStorage } from './SimulatedStorage';
import type { SimulatedTime } from './SimulatedTime';

/** A picture in the user's folder. */
export interface SavedPicture {
  path: string;
  /** Its address at the service; for a tile of a collage also its number. */
  picture: string;
  /** The user has asked for this copy. */
  isWanted: boolean;
  /** A page was told where it is, and whoever opened the client next could read it in storage. */
  isKnown: boolean;
}

interface World {
  time: SimulatedTime;
  chance: Chance;
  service: SimulatedService;
  network: SimulatedNetwork;
  storage: SimulatedStorage;
  log(text: string): void;
}

/** Passes a result on, unless whoever waits for it has ended. */
type Passing = <Result>(work: Promise<Result>) => Promise<Result>;

const whileTrue =
  (isThere: () => boolean): Passing =>
  async (work) => {
    const result = await work;
    return isThere() ? result : new Promise(() => {});
  };

/** Wraps the methods of a bridge object, at any depth, so that an ended page hears no answer. */
function guardCalls(calls: object, answer: Passing): object {
  const guard = (value: unknown): unknown => {
    if (typeof value !== 'function')
      return value && typeof value === 'object' ? guardCalls(value, answer) : value;
    return (...args: unknown[]) => {
      const result = value(...args);
      return result instanceof Promise ? answer(result) : result;
    };
  };
  return Object.fromEntries(Object.entries(calls).map(([name, value]) => [name, guard(value)]));
}

const SLOW_CALL_MS = 1_200_000;
/** By this time after a page has asked for it, pictures are saved, and the note of where they are is on the disk. */
const NOTED_MS = 30_000;
/** Cards of finished requests go when they are so old, and their notes with them. */
const KEPT_MS = 48 * 3_600_000;

/** The host as pages know it, with the user's disk. */
export class SimulatedHost {
  isReliable = false;
  readonly saved: SavedPicture[] = [];
  /** Pictures whose place the client knew, had time and room to note, and lost. */
  readonly forgotten: string[] = [];
  private readonly world: World;
  /** Counts the host's processes: the work of one that has ended goes no further. */
  private run = 0;
  /** When the user last had a task saved, which then belongs to another folder. */
  private askedAt = 0;
  /** What pages were told, and when they had asked for it. */
  private told: { file: SavedPicture; at: number }[] = [];
  /** What collages were cut into, by the address under which pages know it. */
  private readonly tiles = new Map<string, string>();
  private tileCount = 0;

  constructor(world: World) {
    this.world = world;
  }

  /** For one page. When it has gone, the host still does what it was asked for. */
  openBridge(isPageThere: () => boolean, ownCalls: Record<string, unknown> = {}) {
    const { run } = this;
    const step = whileTrue(() => run === this.run);
    const answer = whileTrue(isPageThere);
    return {
      platform: 'linux',
      apiRequest: (request: ApiRequestPayload) => answer(this.call(request, step)),
      saveGeneratedImages: async (request: SaveGeneratedImagesRequest) => {
        const at = this.world.time.now();
        const result = await answer(this.save(request, step));
        for (const file of this.saved.filter(({ path }) => result.savedPaths.includes(path))) {
          file.isKnown = true;
          this.told.push({ file, at });
        }
        return result;
      },
      sliceGeneratedImage: (request: SliceGeneratedImageRequest) => answer(this.cut(request, step)),
      // Only the host can cut a collage here.
      downloadBinary: async () => ({ ok: false, status: 0 }),
      fileUrls: async (paths: string[]) => paths.map((path) => `orvx-local:/${path}`),
      selectDirectory: async () => '/elsewhere',
      ...guardCalls(ownCalls, answer),
    };
  }

  /** The page has ended, and the next one knows only what it finds in storage. */
  pageEnded(signedInAt: number): void {
    const { time, storage } = this.world;
    const { text } = storage;
    const areCardsKept = time.now() - time.start < KEPT_MS;
    for (const { file, at } of this.told) {
      file.isKnown = text.includes(file.path);
      const hadTime = time.now() - at > NOTED_MS;
      const couldNote = Math.max(signedInAt, storage.refusedAt, this.askedAt) < at;
      if (!file.isKnown && areCardsKept && hadTime && couldNote) this.forgotten.push(file.path);
    }
    // What only the storage of a crashed page holds can still be lost.
    this.told = this.told.filter(({ file }) => file.isKnown);
  }

  /** So has the host, in the middle of whatever it did. */
  ended(): void {
    this.run += 1;
    if (this.fails(0.1)) this.tiles.clear();
  }

  private async call(request: ApiRequestPayload, step: Passing): Promise<BridgeHttpResult> {
    const { time, storage, network } = this.world;
    const { url, method = 'GET', headers = {}, body, timeoutMs } = request;
    try {
      await step(recordsSaved({ storage }, method));
    } catch {
      return noAnswer;
    }
    const reply = network.carry({ url, method, headers, body: body as string });
    const limit = timeoutMs ?? (url.includes('/client/generation/') ? SLOW_CALL_MS : 0);
    if (limit <= 0) return reply;
    const overdue = { ...noAnswer, status: 408, statusText: 'request-timeout' };
    return Promise.race([reply, time.wait(limit).then(() => overdue)]);
  }

  private async save(
    { images, outputDir = '', baseName = '' }: SaveGeneratedImagesRequest,
    step: Passing,
  ): Promise<SaveGeneratedImagesResult> {
    const { time, chance, log } = this.world;
    const isWanted = baseName.startsWith('resave_');
    if (isWanted) this.askedAt = time.now();
    const results: SavedImageResult[] = [];
    for (const [index, image] of images.entries()) {
      await step(time.wait(chance.between(10, 3_000)));
      const { picture, stage } = this.open(image);
      const path = picture ? `${outputDir}/${this.saved.length + 1}.png` : '';
      if (picture) {
        this.saved.push({ path, picture, isWanted, isKnown: false });
        log(`saved ${path}`);
      }
      const error = picture ? '' : `第 ${index + 1} 个结果：保存失败`;
      results.push({ index, ok: Boolean(picture), path, error, stage });
    }
    await step(time.wait(chance.between(1, 200)));
    const savedPaths = results.map(({ path }) => path);
    const failures = results.flatMap(({ error }) => error || []);
    const savedCount = images.length - failures.length;
    return { results, savedPaths, failures, savedCount, expectedCount: images.length };
  }

  private async cut({ url, rows = 1, cols = 1 }: SliceGeneratedImageRequest, step: Passing) {
    const { time, chance } = this.world;
    await step(time.wait(chance.between(10, 2_000)));
    const { picture } = this.open(url);
    if (!picture) return { ok: false, previewUrls: [] };
    const previewUrls = Array.from({ length: rows * cols }, (_, index) => {
      this.tileCount += 1;
      const address = `orvx-local://preview/tile-${this.tileCount}`;
      this.tiles.set(address, `${picture}#${index + 1}`);
      return address;
    });
    return { ok: true, previewUrls };
  }

  private pictureOf(image: string): string | undefined {
    if (!image.startsWith('orvx-local:')) return image.replace(/\?.*/, '');
    const file = this.saved.find(({ path }) => image === `orvx-local:/${path}`);
    return this.tiles.get(image) ?? file?.picture;
  }

  /** Which picture an image is, or where it went wrong. */
  private open(image: string): { picture?: string; stage?: SavedImageResult['stage'] } {
    const { network, service, storage } = this.world;
    const picture = this.pictureOf(image);
    const isHere = image.startsWith('orvx-local:');
    if (!picture) return { stage: 'read' };
    const isReachable = isHere || (service.isResultAt(image) && !network.isDown && !this.fails(0.1));
    if (!isReachable) return { stage: 'download' };
    return storage.isDiskFull || this.fails(0.1) ? { stage: 'write' } : { picture };
  }

  private fails(share: number): boolean {
    return !this.isReliable && this.world.chance.happens(share);
  }
}
