import type { SetModel } from '../../../contracts/ecommerce-set/setModels';
import { changeSetCount, changeSetModel, editSetItem } from '../../../pages/ecommerce-set/form/formActions';
import { removeReference, uploadSetReferences } from '../../../pages/ecommerce-set/form/referenceActions';
import { generateSet } from '../../../pages/ecommerce-set/generation/generateSet';
import {
  redoBlockReason,
  redoSetImage,
  rowPromptOf,
} from '../../../pages/ecommerce-set/generation/redoSetImage';
import { cancelUnsentRequests } from '../../../pages/ecommerce-set/generation/startSetV2Generation';
import { restoreSetRecord } from '../../../pages/ecommerce-set/records/followSetRecords';
import { childrenOf, hasEnded } from '../../../pages/ecommerce-set/records/setRecords';
import { stopForegroundWait } from '../../../pages/ecommerce-set/requests/followSetRequest';
import { startSetAnalysis } from '../../../pages/ecommerce-set/requests/startSetAnalysis';
import { startSetDesigner } from '../../../pages/ecommerce-set/startSetDesigner';
import { SetDesigner } from '../../../pages/ecommerce-set/state/SetDesigner';
import { planSet } from '../../../pages/ecommerce-set/state/setDraft';
import { setFormStatus } from '../../../pages/ecommerce-set/state/setFormStatus';
import { isUnsent } from '../../../pages/tasks/generation-v2/PendingImageRequest';
import { type GenerationTask, isUnsaved } from '../../../pages/tasks/records/GenerationTask';
import { isAt } from '../../../pages/tasks/records/requestStage';
import { ecommerceSetSubject } from '../../../service/ecommerce-set/ecommerceSetSubject';
import { resultUrls } from '../../../service/state/Task';
import type { Flow, FlowSession, SignIn } from '../Flow';
import { assetUploads } from '../forms/assetUploads';
import { aPhoto } from '../forms/photoPages';
import type { World } from '../world/World';

/** After this long the page lets an analysis whose reply was lost be bought again. This user types instead. */
const PATIENCE_MS = 20 * 60_000;

/**
 * One product: it is analysed once, its set is generated once, and each image gets another prompt and each failed one is
 * redone at most once.
 */
interface Wish {
  model: SetModel;
  count: number;
  analysedAt?: number;
  hasPrompts: boolean;
  hasSet: boolean;
  redone: Set<number>;
  changed: Set<number>;
}

const drawWish = ({ chance }: World): Wish => ({
  model: chance.pick(['image_gpt', 'image_gpt_2_5', 'image_gpt_2_5', 'image_nanoBanana2']),
  count: chance.between(1, 6),
  hasPrompts: false,
  hasSet: false,
  redone: new Set(),
  changed: new Set(),
});

function openDesigner(world: World, signIn: SignIn, wish: Wish): FlowSession {
  const { chance, time } = world;
  const designer = new SetDesigner({
    apiClient: { ...signIn.api, ...assetUploads(signIn, world) },
    session: signIn.session,
    businessMode: 'domestic',
  });
  const close = startSetDesigner(designer);
  const status = () => setFormStatus(designer.state);
  const parent = () =>
    designer.state.records.find(({ id }) => childrenOf(id, designer.state.records).length > 0);

  const look = () => {
    const hasGivenUp = time.believed - (wish.analysedAt ?? Infinity) >= PATIENCE_MS;
    wish.hasPrompts ||= hasGivenUp || !status().missingPrompts;
    wish.hasSet ||= parent() !== undefined || designer.state.poster.pending.length > 0;
  };
  const unsubscribe = designer.store.subscribe(look);

  /** Also after each restart: the page keeps no photos. */
  const addPhoto = (name: string = signIn.account) =>
    void uploadSetReferences(designer, [aPhoto(`${name}.png`)]);

  /** Prepares the next product while this one is being sent. */
  function addPhotoForLater(): void {
    const isAlone = designer.state.references.length === 1;
    if (isAlone && designer.state.poster.busy && chance.happens(0.2)) addPhoto('next');
  }

  /** Presses whenever the button allows it, twice: only the page keeps this user from paying again. */
  function analyse(): void {
    // Without the service's capabilities only a few counts can be analysed.
    if (!status().analysisCountOk && wish.analysedAt === undefined) wish.count = 4;
    if (designer.state.pending?.status === 'polling' && chance.happens(0.2)) stopForegroundWait(designer);
    for (let press = 0; press < 2 && status().canAnalyse; press += 1) {
      wish.analysedAt = time.believed;
      void startSetAnalysis(designer);
    }
  }

  function generate(): void {
    for (const { index } of designer.state.items)
      editSetItem(designer, index, `${signIn.account} 的第 ${index} 张`);
    for (let press = 0; press < 2 && status().canGenerate; press += 1) void generateSet(designer);
  }

  /** Presses again while the reply to an image's request is missing, and may still come. */
  function generateImpatiently(): void {
    const { records } = designer.state;
    const isOpen = parent() && records.some((record) => isAt(record, 'unanswered'));
    if (!isOpen || !status().canGenerate || !chance.happens(0.3)) return;
    // After days the page no longer knows its finished images, and its price shows that they would be made again.
    const lost = records.filter((record) => isAt(record, 'missing')).length;
    if (planSet(designer.state).asked.length <= lost) void generateSet(designer);
  }

  /** Wants one image otherwise, and orders it with the button of its row. */
  function changeImage(index: number): void {
    if (wish.changed.has(index) || !designer.state.results[index]?.url || !chance.happens(0.2)) return;
    wish.changed.add(index);
    editSetItem(designer, index, `${signIn.account} 的第 ${index} 张，换个角度`);
    for (let press = 0; press < 2; press += 1)
      if (rowPromptOf(designer.state, index) === 'new') void generateSet(designer, index);
  }

  function finishSet(): void {
    generateImpatiently();
    const set = parent();
    if (designer.state.poster.pending.some(isUnsent)) {
      const canContinue = status().canContinueSet && status().canGenerate;
      void (canContinue && chance.happens(0.8) ? generateSet(designer) : cancelUnsentRequests(designer));
    } else if (set) {
      restoreSetRecord(designer, set);
      const index = chance.between(1, wish.count);
      changeImage(index);
      const hasFailed = designer.state.results[index]?.status === 'failed';
      if (!hasFailed || wish.redone.has(index) || redoBlockReason(designer.state, index)) return;
      wish.redone.add(index);
      // The button orders only what is missing. After days it no longer knows the other images, and says so.
      const { results } = designer.state;
      const failed = Object.values(results).filter((result) => result.status === 'failed').length;
      const { asked, pictures } = planSet(designer.state);
      const asksForFailed = asked.length === failed && failed < pictures.length;
      if (asksForFailed && status().canGenerate && chance.happens(0.5)) void generateSet(designer);
      else void redoSetImage(designer, index);
    }
  }

  /** A generation-v2 request that never reached the service is looked up for good, and its set waits with it. */
  const isLost = ({ id }: GenerationTask): boolean =>
    designer.state.records.some((record) => record.id.startsWith(id) && isAt(record, 'missing'));

  return {
    look,
    act() {
      look();
      addPhotoForLater();
      if (status().isBusy || designer.state.isUploading) return;
      if (!status().hasProduct) {
        const canContinue = status().canContinueSet && status().canGenerate;
        return canContinue && chance.happens(0.5) ? void generateSet(designer) : addPhoto();
      }
      // With the next product's photo in the form, a press would order another set.
      const [, later] = designer.state.references;
      if (later) return removeReference(designer, later.id);
      if (wish.hasSet) return finishSet();
      if (designer.state.model !== wish.model) changeSetModel(designer, wish.model);
      if (designer.state.count !== wish.count) changeSetCount(designer, wish.count);
      if (wish.hasPrompts) generate();
      else analyse();
    },
    unfinished() {
      const { pending, parked, records, poster } = designer.state;
      const open = [...records.filter((record) => !hasEnded(record) || isUnsaved(record)), ...poster.pending];
      return [
        ...[pending ?? [], parked].flat().map(({ clientRequestId: id, status }) => `${id} stays ${status}`),
        ...open.filter((record) => !isLost(record)).map(({ id, status }) => `${id} has no end: ${status}`),
        ...(wish.hasSet ? [] : [`${signIn.account} has no set: ${designer.state.statusLine}`]),
      ];
    },
    close() {
      unsubscribe();
      close();
    },
  };
}

/** The image-set designer: the paid analysis, a set on either route, and the redo of a failed image. */
export const imageSets: Flow = {
  name: 'imageSets',
  histories: 120,
  routes: ecommerceSetSubject.routes,
  start(world) {
    const wishes = { main: drawWish(world), other: drawWish(world) };
    const paid = () => world.service.paidTasks();
    return {
      open: (signIn) => openDesigner(world, signIn, wishes[signIn.account]),
      charged: () =>
        paid().map(({ owner, request }) => `${owner.username}: ${request.prompt ?? 'the analysis'}`),
      due: () => paid().flatMap(resultUrls),
      bridge: () => ({ getDefaultOutputRoot: async () => '/out' }),
    };
  },
};
