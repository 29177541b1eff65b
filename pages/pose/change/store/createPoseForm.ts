/*
 * Keeps the composer's draft of a pose change in shared state that it reads and writes through get
 * and set. Loading capabilities turns the service's answer into a set of choices, starting from
 * those the user already had. Edits of model, ratio and option pass through one gate that refuses
 * them while a plan is frozen. An earlier order can replace the draft, and then its selection is
 * committed to the library as well. Creating the form already writes the remembered presses and
 * the typed prompt into the state.
 */
import { filterPoseCapabilities } from '../../../../contracts/pose/filterPoseCapabilities';
import type { PoseChangeMode } from '../../../../contracts/pose/PoseTask';
import { orderToRestore, restoring } from '../../../forms/batch/restoredSettings';
import { draftFieldValue, saveFormDraftField } from '../../../forms/formDrafts';
import { noMessage } from '../../../ui/Tone';
import type { SmartPoseSource } from '../submit/poseSources';
import type { PoseContext } from './createPoseContext';
import type { PoseLibrary } from './createPoseLibrary';
import { defaultChoices, keptRatio, type PoseSettings } from './defaultChoices';
import { type PosePress, readPosePresses } from './lastPosePresses';
import type { ModeAvailability, PoseState } from './PoseState';
import {
  appendPromptWord,
  chosenModel,
  chosenOption,
  frozenPlan,
  type OrderedPoses,
  photoAddresses,
} from './poseDraft';
import { choicesOf, unfinishedPoses } from './unfinishedPoses';

export type PoseForm = ReturnType<typeof createPoseForm>;

/** What is typed outlasts a sign-in. */
const TYPED = ['pose_studio', 'domestic', 'prompt'] as const;

const NO_MODELS = '暂时无法获取可用模型，请重新加载';

/** What the form shows, or nothing before it has any capabilities. */
function presentChoices(state: PoseState): PoseSettings | null {
  const { modelId, aspectRatio, count } = state;
  const option = chosenOption(state);
  return option ? { ...option, modelId, aspectRatio, count } : null;
}

/** Capabilities, and every change of the draft that the composer makes. */
export function createPoseForm(
  { api, accountScope, get, set, say, latestOnly, tryAgain }: PoseContext,
  library: PoseLibrary,
) {
  const beginLoad = latestOnly();
  // Has its own guard, so that checking which modes are available doesn't make a running load of
  // capabilities obsolete.
  const beginCheck = latestOnly();
  /** The choices before the capabilities began to load, perhaps for several modes in a row. */
  let before: PoseSettings | null = null;
  set({ presses: readPosePresses(accountScope), textPrompt: draftFieldValue(...TYPED) });

  const fetchCapabilities = async (mode: PoseChangeMode) =>
    filterPoseCapabilities(await api.getPoseCapabilities(mode, mode === 'text' ? undefined : 'mannequin'));

  async function loadPoseModeCapabilities(): Promise<void> {
    const isLatest = beginLoad();
    const { mode, capabilities: known } = get();
    // With two quick changes of mode, the first has already dropped the capabilities, so the
    // second finds no present choices and keeps those remembered by the first.
    before = presentChoices(get()) ?? before;
    // Capabilities of another mode are dropped at once, while those of the same mode stay in use
    // during the reload.
    const ofMode = known?.mode === mode ? known : null;
    set({ capabilities: ofMode, isLoadingCapabilities: true, message: noMessage });
    await readCapabilities(isLatest);
  }

  async function readCapabilities(isLatest: () => boolean): Promise<void> {
    const { mode, capabilities: known } = get();
    // A failed reload falls back on the capabilities at hand. It then counts as loaded: no error
    // is shown and no retry is started.
    const capabilities = await fetchCapabilities(mode).catch(() => known);
    if (!isLatest()) return;
    // Present choices come first because the user may have edited them during a reload. Next come
    // those remembered from before the mode changed, then the plan.
    const chosen = presentChoices(get()) ?? before ?? get().plan;
    const choices = capabilities && defaultChoices(capabilities, chosen);
    // Without capabilities, choices is null and spreading it adds nothing, so the model, ratio and
    // count in the state stay as they are.
    set({ capabilities, isLoadingCapabilities: false, ...choices });
    const { text } = get().message;
    if (capabilities && text === NO_MODELS) set({ message: noMessage });
    // The photo may have been chosen before they arrived, and another mode may have changed what was restored.
    if (capabilities && !known) takeOverUnfinished({ restored: undefined });
    if (capabilities) return;
    if (!text) say(NO_MODELS, 'error');
    // Retries only the reading, under the same guard: a newer load ends the retries, and the
    // message on screen isn't cleared each time.
    tryAgain(isLatest, () => readCapabilities(isLatest));
  }

  async function checkAvailability(mode: PoseChangeMode, isLatest: () => boolean): Promise<void> {
    const report = (availability: ModeAvailability) => {
      // Reads availability afresh, because the smart and text checks run side by side and each
      // must keep the other's result.
      if (isLatest()) set({ availability: { ...get().availability, [mode]: availability } });
    };
    await fetchCapabilities(mode).then(
      ({ models }) => report(models.length > 0 ? 'available' : 'unavailable'),
      () => {
        report('error');
        tryAgain(isLatest, () => checkAvailability(mode, isLatest));
      },
    );
  }

  function takeOver(order: OrderedPoses, then: Partial<PoseState>): void {
    const { capabilities } = get();
    if (!capabilities) return;
    // The fields in then are spread last, so they win over the choices taken from the order.
    set({ ...choicesOf(capabilities, order), ...then });
    library.commitPoseSelection(order.selection);
  }

  /** Changes the form to the settings of an earlier order, and remembers what was there. */
  function restore(order: OrderedPoses): void {
    const { settings, restored } = unfinishedPoses(get()) ?? {};
    if (settings) takeOver(order, { restored: restoring(settings, order, restored) });
  }

  /** Call when photos are chosen: a form that nobody has touched gets the settings of their unfinished order. */
  function takeOverUnfinished({ restored }: Pick<PoseState, 'restored'> = get()): void {
    const photos = photoAddresses(get());
    const { presses, ownPresses } = get();
    const isOwn = ({ at, keys }: PosePress) =>
      ownPresses.includes(at) && keys.some((photo) => photos.includes(photo));
    // Forgets the form's own presses once none of them concerns a chosen photo. With ownPresses
    // [5] and a press at 5 for photo a, choosing only b empties the list, while choosing a and b
    // keeps it. With no photo chosen the list is left alone.
    if (photos.length > 0 && !presses.some(isOwn)) set({ ownPresses: [] });
    // Calls get() again, so that a list emptied just above is seen here.
    const form = unfinishedPoses(get());
    const order = form && orderToRestore({ ...form, restored });
    if (order) restore(order);
  }

  function change(refusal: string, changes: Partial<PoseState>): void {
    if (frozenPlan(get())) say(refusal);
    else set(changes);
  }

  function changePrompt(textPrompt: string): void {
    saveFormDraftField(...TYPED, textPrompt);
    set({ textPrompt });
  }

  return {
    loadPoseModeCapabilities,
    takeOverUnfinished,
    restore,
    takeBack: (before: OrderedPoses) => takeOver(before, { restored: undefined, isInUse: true }),

    /** Also reloads the capabilities of the current mode when it is one of those checked. */
    checkPoseModes(): void {
      const isLatest = beginCheck();
      set({ availability: { ...get().availability, smart: 'checking', text: 'checking' } });
      void checkAvailability('smart', isLatest);
      void checkAvailability('text', isLatest);
      if (get().mode !== 'image') void loadPoseModeCapabilities();
    },

    /** What was said of the folder isn't true of the single photo. */
    setFolderMode: (folderMode: boolean) => set({ folderMode, message: noMessage }),

    changeModel(modelId: string): void {
      const { capabilities } = get();
      // Passes on the new model id alone; the old model's option, ratio and count are not carried
      // over.
      if (capabilities)
        change('当前批次模型已冻结；请完成或新建批次。', defaultChoices(capabilities, { modelId }));
    },

    changeRatio: (aspectRatio: string) =>
      change('当前批次画面比例已冻结；请完成或新建批次。', { aspectRatio }),

    changeOption(optionIndex: number): void {
      // Ratio and option change in a single step, so the state never pairs the new option with a
      // ratio picked for the old one. An index the model doesn't have offers an empty list of
      // ratios.
      const aspectRatio = keptRatio(
        chosenModel(get())?.options[optionIndex]?.aspectRatios ?? [],
        get().aspectRatio,
      );
      change('当前批次规格已冻结；请完成或新建批次。', { optionIndex, aspectRatio });
    },

    changeCount: (count: number) => set({ count }),
    changeSmartSource: (smartSource: SmartPoseSource) => set({ smartSource }),
    changePrompt,
    addPromptWord: (word: string) => changePrompt(appendPromptWord(get().textPrompt, word)),
    changePhoto(photo: File | null): void {
      // Must come before takeOverUnfinished, which reads the chosen photos from the state.
      set({ photo, customerAssetId: '', message: noMessage });
      takeOverUnfinished();
    },
  };
}
