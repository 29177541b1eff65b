import { basename, resolve } from 'node:path';
import type { ApiRequestPayload, DownloadBinaryRequest } from '../../../contracts/bridge/cloudChannels';
import type {
  SaveGeneratedImagesRequest,
  SliceGeneratedImageRequest,
} from '../../../contracts/bridge/resultChannels';
import type { HostContext } from '../../../host/bridge/HostContext';
import { downloadBinary } from '../../../host/cloud/downloadBinary';
import { publicHttpAssets } from '../../../host/cloud/publicHttpAsset';
import { sendApiRequest } from '../../../host/cloud/sendApiRequest';
import { fetchAssetBuffer, localPreviewPath, localPreviewUrl } from '../../../host/results/assetSource';
import { saveGeneratedImages } from '../../../host/results/saveGeneratedImages';
import { MAX_TASKS, RETENTION_MS } from '../../../pages/tasks/records/taskRetention';
import type { FlowHistory } from '../Flow';
import { enterMachine } from '../system/machine';
import type { Chance } from './Chance';
import { pictureName } from './pictureBytes';
import { type DiskFile, SimulatedDisk } from './SimulatedDisk';
import type { FetchOptions, SimulatedNetwork } from './SimulatedNetwork';
import type { SimulatedStorage } from './SimulatedStorage';
import type { SimulatedTime } from './SimulatedTime';
import { sliceTiles } from './sliceTiles';

/** A picture in the user's folder. */
export interface SavedPicture {
  path: string;
  /** Its address at the service, for a tile also its number. Empty when the file is no whole picture. */
  readonly picture: string;
  /** The user has asked for this copy, or has moved the file elsewhere. */
  isWanted: boolean;
  /** A page received its path, and the path was in page storage at the next start. */
  isKnown: boolean;
  /** The host could not write into its own folder when it published this file. */
  lacksReceipt: boolean;
}

interface World {
  time: SimulatedTime;
  chance: Chance;
  network: SimulatedNetwork;
  storage: SimulatedStorage;
  log(text: string): void;
}

/** Forwards an outcome, unless the page or process that awaits it has ended. */
type Guard = <Result>(work: Promise<Result>) => Promise<Result>;

const whileTrue =
  (isThere: () => boolean): Guard =>
  (work) =>
    work.finally(() => (isThere() ? undefined : new Promise(() => {})));

/** Wraps the methods of a bridge object, at any depth, so that an ended page gets no answer. */
function guardCalls(calls: object, answer: Guard): object {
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

const TILES = resolve('/cache/preview');
/** This long after a save was requested, its paths must be in page storage. */
const NOTED_MS = 30_000;
/** By then, what a page has noted is on disk. */
const SYNCED_MS = 1_500;
/** A picture that is being cut when its account signs out is still saved, and noted at that account's next sign-in. */
const CUTTING_MS = 5_000;

const pathOf = (file: string): string => (file.startsWith('orvx-') ? localPreviewPath(file) : file);

const isResave = (name = ''): boolean => name.startsWith('resave_');

/** The host's real code for calls, downloads and saving, on a simulated disk and network. */
export class SimulatedHost {
  isReliable = false;
  readonly saved: SavedPicture[] = [];
  /** Saved files whose path the client lost although it had time and room to store it. */
  readonly forgotten: SavedPicture[] = [];
  private readonly world: World;
  private readonly disk: SimulatedDisk;
  /** Only the members that the simulated code uses. */
  context: HostContext;
  /** Counts the host's processes. */
  private run = 0;
  private process = new AbortController();
  /** Saves requested before this time need not be recorded: a re-save has replaced them, or their page was closed. */
  excusedUntil = 0;
  /** The files reported to pages, each with the time of its save request. */
  private reported: { file: SavedPicture; at: number; answeredAt: number }[] = [];
  private tileCount = 0;
  private ownWriteFailedAt = 0;

  constructor(world: World) {
    const { time, chance, network, storage } = world;
    const wait = (milliseconds: number) => this.inThisRun(time.wait(milliseconds));
    this.world = world;
    this.disk = new SimulatedDisk({
      delay: () => wait(chance.between(1, 200)),
      writeError: (path) => {
        const code = storage.isDiskFull ? 'ENOSPC' : this.fails(0.1) ? 'EIO' : '';
        if (code && path.startsWith(this.context.userData)) this.ownWriteFailedAt = time.now();
        return code;
      },
      published: (path, file) => this.notePublished(path, file),
    });
    enterMachine({
      disk: this.disk,
      wait,
      waitAtService: (milliseconds) => time.wait(milliseconds * chance.between(1, 40), true),
      download: (url, signal) => this.inThisRun(network.download(url, signal)),
    });
    const fetch = (url: URL | string, options: FetchOptions) =>
      this.inThisRun(network.fetch(url, { ...options, ended: this.process.signal }));
    this.context = {
      userData: resolve('/userData'),
      cloud: {
        fetch,
        connections: { publicOnly: { compose: () => ({}) } },
        ...publicHttpAssets(undefined as never),
      },
      desktop: {
        storage: { saved: () => this.inThisRun(storage.saved()) },
        folders: { path: () => resolve('/pictures') },
      },
    } as unknown as HostContext;
  }

  /** The bridge of one page. The host finishes running calls after the page has ended. */
  openBridge(isPageThere: () => boolean, ownCalls: Record<string, unknown> = {}) {
    const answer = whileTrue(isPageThere);
    return {
      platform: 'linux',
      apiRequest: (request: ApiRequestPayload) => answer(sendApiRequest(this.context, request)),
      saveGeneratedImages: async (request: SaveGeneratedImagesRequest) => {
        const at = this.world.time.now();
        if (isResave(request.baseName) || request.saveAgain) this.excusedUntil = at;
        const result = await answer(saveGeneratedImages(this.context, request));
        for (const file of this.saved.filter(({ path }) => result.savedPaths.includes(path))) {
          file.isKnown = true;
          // By hand, while a save of an earlier page may still be running.
          file.isWanted ||= request.saveAgain === true;
          this.reported.push({ file, at, answeredAt: this.world.time.now() });
        }
        return result;
      },
      sliceGeneratedImage: (request: SliceGeneratedImageRequest) => answer(this.slice(request)),
      downloadBinary: (request: DownloadBinaryRequest) => answer(downloadBinary(this.context, request)),
      localPreviewExists: (file: string) =>
        answer(
          this.disk.stat(pathOf(file)).then(
            ({ size }) => size > 0,
            () => false,
          ),
        ),
      removeTiles: async (tiles: string[]) => {
        for (const path of tiles.map(pathOf)) if (path.startsWith(TILES)) await answer(this.disk.rm(path));
      },
      fileUrls: async (paths: string[]) => paths.map(localPreviewUrl),
      selectDirectory: async () => '/elsewhere',
      getDefaultOutputRoot: async () => '/out',
      ...guardCalls(ownCalls, answer),
    };
  }

  /** The page has ended, and the next one knows only what it finds in storage. */
  pageEnded(accountChangedAt: number, isRecorded: FlowHistory['isRecorded']): void {
    const { time, storage } = this.world;
    const { text } = storage;
    const isListFull = text.split('"storageAccountScope"').length > MAX_TASKS;
    const areCardsKept = time.believed < RETENTION_MS && !isListFull;
    for (const { file, at, answeredAt } of this.reported) {
      // A power cut can keep a new record and lose the list that names it.
      file.isKnown = false;
      if (time.now() - answeredAt < SYNCED_MS) continue;
      const spellings = [JSON.stringify(file.path).slice(1, -1), localPreviewUrl(file.path)];
      file.isKnown =
        isRecorded?.(file.picture, file.path) ?? spellings.some((spelling) => text.includes(spelling));
      const hadTime = time.now() - at > NOTED_MS;
      const couldNote = Math.max(accountChangedAt + CUTTING_MS, storage.refusedAt, this.excusedUntil) < at;
      // The user has saved the picture elsewhere since, and the record follows the user.
      const isMoved = this.reported.some(
        (other) => other.answeredAt > answeredAt && other.file.picture === file.picture,
      );
      if (!file.isKnown && !file.isWanted && areCardsKept && hadTime && couldNote && !isMoved)
        this.forgotten.push(file);
    }
    // Check these again at the next restart: a write that is not on disk yet can still be lost.
    this.reported = this.reported.filter(({ file }) => file.isKnown);
  }

  /** The host process has ended, and its running work with it. */
  ended(isPowerLost: boolean): void {
    this.run += 1;
    this.process.abort();
    this.process = new AbortController();
    // The host keeps its running saves by context.
    this.context = { ...this.context };
    if (isPowerLost) this.disk.losePower();
    if (this.fails(0.1)) void this.disk.rm(TILES);
  }

  /** The user moves some of the saved pictures elsewhere. */
  moveSaved(): void {
    for (const file of this.saved.filter(() => this.world.chance.happens(0.5))) {
      void this.disk.rm(file.path);
      file.isWanted = true;
    }
  }

  /** Every wait of the host passes through here, so the work of an ended process never resumes. */
  private inThisRun<Result>(work: Promise<Result>): Promise<Result> {
    const { run } = this;
    return whileTrue(() => run === this.run)(work);
  }

  private notePublished(path: string, file: DiskFile): void {
    this.world.log(`saved ${path}`);
    this.saved.push({
      path,
      get picture() {
        return pictureName(file.bytes);
      },
      isWanted: isResave(basename(path)),
      isKnown: false,
      lacksReceipt: this.ownWriteFailedAt === this.world.time.now(),
    });
  }

  private async slice(request: SliceGeneratedImageRequest) {
    const collage = await fetchAssetBuffer(this.context, request.url).catch(() => null);
    const isWritable = !this.world.storage.isDiskFull && !this.fails(0.1);
    const previewUrls = (collage && isWritable ? sliceTiles(collage.bytes, request) : []).map((tile) => {
      const path = resolve(TILES, `${++this.tileCount}.png`);
      this.disk.put(path, tile);
      return localPreviewUrl(path);
    });
    return { ok: previewUrls.length > 0, previewUrls };
  }

  private fails(share: number): boolean {
    return !this.isReliable && this.world.chance.happens(share);
  }
}
