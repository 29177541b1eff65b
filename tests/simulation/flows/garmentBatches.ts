/*
 * Builds two flows, outfit batches and pose generation, from one shared recipe. Each page opener
 * wraps its workspace in the same small interface for filling, pressing and listing cards, and
 * `GarmentUser` works through that. Wishes, receipts and the folder counter belong to the history
 * and outlive a single page, while the workspace and its database methods are made anew for an
 * opening. Charges are worked out by finding the garment's file name in each paid request.
 */
import { dirname } from 'node:path';
import type { PoseTemplate } from '../../../contracts/pose/poseAssets';
import type { ImageModelId } from '../../../contracts/values/imageModels';
import type { ApiClient } from '../../../pages/api/ApiClient';
import { surroundings } from '../../../pages/base/surroundings';
import type { LocalAssetItem } from '../../../pages/library/localAssets';
import type { BatchWorkspaceOptions } from '../../../pages/pose/BatchWorkspace';
import { PoseGenerationWorkspace } from '../../../pages/pose/generation/PoseGenerationWorkspace';
import { pickReplacementPose } from '../../../pages/pose/generation/pickReplacementPose';
import { OutfitWorkspace } from '../../../pages/pose/outfit/OutfitWorkspace';
import type { PoseTerminalReceipt } from '../../../pages/tasks/pose-receipts/PoseTerminalReceipt';
import { poseGenerationTasks } from '../../../pages/tasks/pose-receipts/poseGenerationTasks';
import { type PoseTerminalDb, poseTerminalDb } from '../../../pages/tasks/pose-receipts/poseTerminalDb';
import { pageTasks } from '../../../pages/tasks/records/generationTaskStore';
import { resultUrls, type Task } from '../../../service/state/Task';
import { ACCOUNTS, type Flow, type SignIn } from '../Flow';
import { assetUploads } from '../forms/assetUploads';
import { type GarmentPage, GarmentUser, type GarmentWish } from '../forms/GarmentUser';
import { pictureBytes } from '../world/pictureBytes';
import type { World } from '../world/World';

const LEGACY_MODELS = ['image_gpt', 'image_nanoBanana2', 'image_nanoBanana2_1', 'image_vessa2_5'] as const;
/**
 * Each file name serves as asset id, asset name and key of the wanted counts. `garmentIn` searches
 * requests for it as plain text, so no name may be contained in another.
 */
const GARMENTS = ['dress.png', 'coat.png'];
const POSES = ['stand', 'sit', 'walk'].map((templateId) => ({ templateId, name: templateId }));

const asset = (name: string) => ({ id: name, name, kind: 'image', mimeType: 'image/png' }) as LocalAssetItem;
const LIBRARY = [...GARMENTS, 'model.png'].map(asset);
const TEMPLATES = POSES.map((pose) => ({
  ...pose,
  mannequinStatus: 'ready',
  conditionKind: 'mannequin',
  conditionVersion: 'pose-mannequin-condition-v1',
  mannequinAssetId: pose.templateId,
  mannequinPreviewUrl: 'https://photos.test/pose',
})) as PoseTemplate[];
/** The signature and header of an RGB picture. */
const MANNEQUIN = Buffer.from(
  `\x89PNG\r\n\x1a\n\0\0\0\rIHDR\0\0\0\x01\0\0\0\x01\x08\x02${'\0'.repeat(7)}`,
  'latin1',
);

/**
 * `fill` can run again on a form that already holds assets, so both openers check what is there
 * before they add any.
 */
type OpenPage = (options: BatchWorkspaceOptions, model: ImageModelId, world: World) => GarmentPage;

const openOutfitPage: OpenPage = (options, model) => {
  const workspace = new OutfitWorkspace(options);
  return {
    workspace,
    cards: () => pageTasks('outfit_batch', 'domestic'),
    async fill(counts) {
      const { garments, models } = workspace.getState();
      if (models.length === 0) await workspace.addAssets('model', [asset('model.png')]);
      if (garments.length < GARMENTS.length) await workspace.addAssets('garment', GARMENTS.map(asset));
      workspace.changeSettings({ model });
      // A garment missing from the counts is set to 0, which clears a quantity left from an
      // earlier fill. This page's keys carry the `garment:` prefix, whereas the pose page takes
      // the bare name.
      for (const name of GARMENTS) workspace.setQuantity(`garment:${name}`, counts.get(name) ?? 0);
    },
    press: () => void workspace.startBatch('/out'),
  };
};

const openPosePage: OpenPage = (options, model, { chance }) => {
  const workspace = new PoseGenerationWorkspace(options);
  return {
    workspace,
    cards: () => poseGenerationTasks(pageTasks('pose_generation', 'domestic'), 'domestic').tasks,
    async fill(counts) {
      // Models, garments and poses are added together, so an empty pose pool is enough to tell
      // that the form is fresh.
      if (workspace.getState().draft.pool.length === 0) {
        workspace.addLibraryAssets('model', [asset('model.png')]);
        workspace.addLibraryAssets('garment', GARMENTS.map(asset));
        workspace.setPosePool(POSES);
      }
      workspace.changeSettings({ model, prompt: '自然光' });
      for (const name of GARMENTS) workspace.setGarmentCount(name, counts.get(name) ?? 0);
    },
    press: () => void workspace.generate('/out'),
    // Returns false when nothing is unsent. Otherwise it starts one of the two actions, continuing
    // in about 70% of cases, and returns true without waiting for it.
    handleUnsent() {
      if (workspace.unsubmitted().length === 0) return false;
      void (chance.happens(0.7) ? workspace.continueUnsubmitted() : workspace.cancelUnsubmitted());
      return true;
    },
    vary: (source) => pickReplacementPose(source, options.apiClient),
    faults: [
      [12, 'the user stops the batch', () => void workspace.cancelUnsubmitted()],
      [6, 'the user asks for recovery', () => void workspace.recover()],
    ],
  };
};

/** The pose library is short, and uploads get the asset ids that Vessa 3.5 needs. */
const withPoseCalls = (signIn: SignIn, world: World): ApiClient => ({
  ...signIn.api,
  ...assetUploads(signIn, world),
  // The later entries win here: the upload calls replace those of the signed-in client, and this
  // one replaces its template list.
  listPoseTemplates: async () => ({ items: TEMPLATES, nextCursor: null }),
});

/** Strict transactions are on disk when they end. */
function receiptDatabase({ storage, time, chance }: World, receipts: Map<string, PoseTerminalReceipt>) {
  // The outer call binds the receipts of the whole history, the inner one the check for a single
  // page. A page opened later therefore reads what an earlier one stored.
  return (isPageThere: () => boolean): PoseTerminalDb => ({
    async *readAll() {
      yield* receipts.values();
    },
    read: async (key) => receipts.get(key),
    async put(receipt) {
      // The write takes some simulated time, so the page can disappear or the disk fill up before
      // the receipt is stored. Both are checked only after the wait.
      await time.wait(chance.between(1, 30));
      // For a page that is gone the write never settles, so the code waiting for it neither goes
      // on nor sees an error.
      if (!isPageThere()) await new Promise(() => {});
      if (storage.isDiskFull) {
        // The time of the refusal is noted before the throw, because the caller may swallow the
        // error.
        storage.refusedAt = time.now();
        throw new Error('The disk is full');
      }
      // A receipt with the same key replaces the earlier one, so each key has at most one.
      receipts.set(receipt.key, receipt);
    },
  });
}

/**
 * Searches the whole request as JSON, so it works for both pages whatever field holds the garment.
 * It gives undefined if no name occurs.
 */
const garmentIn = ({ request }: Task) => GARMENTS.find((name) => JSON.stringify(request).includes(name));

/**
 * The two flows differ only in name, number of histories and page opener. In `charged`, a garment
 * wanted twice but paid three times gives picture 1, picture 2 and picture 1 again, and the
 * repeated entry shows the extra purchase.
 */
const garmentFlow = (name: string, histories: number, openPage: OpenPage): Flow => ({
  name,
  histories,
  start(world) {
    const { chance, service, host, resaved } = world;
    // One model is drawn for the history and used by both accounts and by every page they open.
    const model = chance.happens(0.4) ? 'image_gpt_2_5' : chance.pick([...LEGACY_MODELS]);
    // Five pictures are more than the runners send at once.
    const wishOf = (dresses: number, coats: number): GarmentWish => ({
      counts: new Map([
        ['dress.png', dresses],
        ['coat.png', coats],
      ]),
      leavesForm: chance.happens(0.6),
      made: new Map(),
    });
    // The main account wants one, two or four dresses and perhaps a coat, so at most 4 + 1 = 5
    // pictures. The other wants a single coat in about a quarter of the histories and otherwise
    // nothing.
    const wishes = {
      main: wishOf(chance.pick([1, 1, 2, 4]), chance.between(0, 1)),
      other: wishOf(0, chance.happens(0.25) ? 1 : 0),
    };
    const receipts = new Map<string, PoseTerminalReceipt>();
    const openDatabase = receiptDatabase(world, receipts);
    let folders = 0;
    /** A repeated pose save finds its file, also one that no page has heard of. */
    const savedTwice = () =>
      [...receipts.values()].flatMap(({ id, resultUrls: [url = ''] }) =>
        host.saved
          .filter(({ picture }) => picture === url.replace(/\?.*/, ''))
          .filter(({ lacksReceipt }) => !lacksReceipt && !resaved.includes(id))
          .map(({ path }) => `a file of ${id} in ${dirname(path)}`),
      );
    return {
      open(signIn) {
        // Keeps the object that the import refers to now. The import is a live binding, so the
        // comparison below turns false once the module replaces its surroundings, and writes of
        // this page then hang.
        const page = surroundings;
        Object.assign(
          poseTerminalDb(),
          openDatabase(() => page === surroundings),
        );
        const options = {
          apiClient: withPoseCalls(signIn, world),
          session: signIn.session,
          businessMode: 'domestic',
        } as const;
        // The user gets the same extended client as the workspace, so its own calls also see the
        // short pose library and the simulated uploads.
        const user = { ...signIn, api: options.apiClient };
        return new GarmentUser(world, user, wishes[signIn.account], () => openPage(options, model, world));
      },
      // Purchases beyond the wanted number repeat the entry of the first.
      charged: () => [
        ...ACCOUNTS.flatMap((account) =>
          [...wishes[account].counts].flatMap(([garment, count]) =>
            service
              .paidTasks()
              .filter((task) => task.owner.username === account && garmentIn(task) === garment)
              .map((_, index) => `picture ${index < count ? index + 1 : 1} of ${account}'s ${garment}`),
          ),
        ),
        ...savedTwice(),
      ],
      // Every result of a paid task is due as a file, in contrast to the digital-human flows.
      due: () => service.paidTasks().flatMap(resultUrls),
      // A runner that has stopped meanwhile writes the path only into the receipt.
      isRecorded: (_, path) =>
        [...receipts.values()].some(({ savedPaths }) => savedPaths.includes(path)) || undefined,
      bridge: () => ({
        listLocalAssets: async () => ({ items: LIBRARY }),
        // Bytes are produced from the id alone, so any id can be read, also one that is not in the
        // library list.
        readLocalAssetFile: async (id: string) => ({ ok: true, bytes: pictureBytes(id), name: id }),
        poseDownloadMannequin: async () => MANNEQUIN,
        // The counter runs through the whole history, so each choice gives a new folder:
        // `/chosen-1`, then `/chosen-2`.
        selectDirectory: async () => `/chosen-${++folders}`,
      }),
    };
  },
});

export const outfitBatches = garmentFlow('outfitBatches', 40, openOutfitPage);
export const poseGeneration = garmentFlow('poseGeneration', 50, openPosePage);
