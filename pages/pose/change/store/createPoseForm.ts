import { filterPoseCapabilities, poseCountChoices } from '../../../../contracts/pose/filterPoseCapabilities';
import type { PoseChangeMode } from '../../../../contracts/pose/PoseTask';
import { DIRECT_POSE_MODEL, type PoseCapabilities } from '../../../../contracts/pose/poseRequests';
import { isSameJson } from '../../../../contracts/values/records';
import { SETTINGS_RESTORED } from '../../../forms/batch/oldLastPress';
import { noMessage } from '../../../ui/Tone';
import type { PoseFolderSettings } from '../submit/poseFolderBatch';
import type { SmartPoseSource } from '../submit/poseSources';
import type { PoseContext } from './createPoseContext';
import { unfinishedPosePress } from './lastPosePresses';
import type { ModeAvailability, PoseChoices, PoseState } from './PoseState';
import { appendPromptWord, asOrdered, chosenModel, chosenOption, frozenPlan, storedPlan } from './poseDraft';

const NO_MODELS = '暂时无法获取可用模型，请重新加载';

const SETTINGS = ['modelId', 'optionIndex', 'aspectRatio'] as const;

type PoseSettings = PoseFolderSettings & { count?: number };

/** What the form shows, or nothing before it has any capabilities. */
function presentChoices(state: PoseState): PoseSettings | null {
  const { modelId, aspectRatio, count } = state;
  const option = chosenOption(state);
  return option ? { ...option, modelId, aspectRatio, count } : null;
}

/** The form's choices for these capabilities: the preferred ones as far as they are offered. */
function defaultChoices({ mode, models }: PoseCapabilities, preferred: Partial<PoseSettings> | null) {
  const { modelId, sizeTier, generationMode, aspectRatio = '', count = 0 } = preferred ?? {};
  const withId = (id?: string) => models.find((model) => model.modelId === id);
  const model = withId(modelId) ?? withId(DIRECT_POSE_MODEL) ?? models[0];
  const found = model?.options.findIndex(
    (option) =>
      option.sizeTier === sizeTier &&
      option.generationMode === generationMode &&
      option.aspectRatios.includes(aspectRatio),
  );
  const optionIndex = Math.max(0, found ?? 0);
  const { aspectRatios = [], countValues = [] } = model?.options[optionIndex] ?? {};
  return {
    modelId: model?.modelId ?? '',
    optionIndex,
    count: poseCountChoices(mode, countValues).includes(count) ? count : (countValues[0] ?? 1),
    aspectRatio: keptRatio(aspectRatios, aspectRatio),
  };
}

const keptRatio = (offered: readonly string[], ratio: string) =>
  offered.includes(ratio) ? ratio : (offered[0] ?? '');

/** Capabilities, and every change of the draft that the composer makes. */
export function createPoseForm({ api, accountScope, get, set, say, latestOnly, tryAgain }: PoseContext) {
  const beginLoad = latestOnly();
  const beginCheck = latestOnly();

  const fetchCapabilities = async (mode: PoseChangeMode) =>
    filterPoseCapabilities(await api.getPoseCapabilities(mode, mode === 'text' ? undefined : 'mannequin'));

  async function loadPoseModeCapabilities(): Promise<void> {
    const isLatest = beginLoad();
    const { mode, capabilities: known } = get();
    const before = presentChoices(get());
    const ofMode = known?.mode === mode ? known : null;
    set({ capabilities: ofMode, isLoadingCapabilities: true, message: noMessage });
    await readCapabilities(isLatest, before);
  }

  async function readCapabilities(isLatest: () => boolean, before: PoseSettings | null): Promise<void> {
    const { mode, capabilities: known } = get();
    const capabilities = await fetchCapabilities(mode).catch(() => known);
    if (!isLatest()) return;
    const chosen = frozenPlan(get()) ?? presentChoices(get()) ?? before ?? storedPlan(get());
    const choices = capabilities && defaultChoices(capabilities, chosen);
    set({ capabilities, isLoadingCapabilities: false, ...choices });
    const { text } = get().message;
    if (capabilities && text === NO_MODELS) set({ message: noMessage });
    // The photo may have been chosen before they arrived.
    if (capabilities && !known) takeOverUnfinished();
    if (capabilities) return;
    if (!text) say(NO_MODELS, 'error');
    tryAgain(isLatest, () => readCapabilities(isLatest, before));
  }

  async function checkAvailability(mode: PoseChangeMode, isLatest: () => boolean): Promise<void> {
    const report = (availability: ModeAvailability) => {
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

  /** Unless the user has chosen other settings since the last order, or none of its poses. */
  function takeOverUnfinished(): void {
    const state = get();
    const { capabilities, mode, photo, ordered, entered } = state;
    const isForm = mode === 'image' && !state.folderMode;
    const press = isForm && photo && unfinishedPosePress(state, accountScope, photo);
    if (!press || !capabilities) return;
    const then = defaultChoices(capabilities, press);
    const hasOther = SETTINGS.some(
      (field) =>
        state[field] !== then[field] &&
        state[field] === entered[field] &&
        // Each model has options of its own.
        (state[field] !== ordered[field] || state.modelId !== ordered.modelId),
    );
    const isChosen = state.selection.length > 0 && !isSameJson(state.selection, ordered.selection);
    const selection = isChosen ? state.selection : press.selection;
    // Tells the form which pictures the photo has, also with the settings that it keeps.
    set({ customerAssetId: press.customerAssetId });
    if (hasOther || !selection.some((key) => press.selection.includes(key))) return;
    const order = asOrdered({ ...then, selection });
    const isSame = isSameJson(order, asOrdered(state));
    set(isSame ? order : { ...order, ...then, selection, message: SETTINGS_RESTORED });
  }

  function choose(refusal: string, entered: Partial<PoseChoices>, reset: Partial<PoseState> = {}): void {
    if (frozenPlan(get())) say(refusal);
    else set({ ...entered, ...reset, entered: { ...get().entered, ...entered } });
  }

  return {
    loadPoseModeCapabilities,

    /** Also reloads the capabilities of the current mode when it is one of those checked. */
    checkPoseModes(): void {
      const isLatest = beginCheck();
      set({ availability: { ...get().availability, smart: 'checking', text: 'checking' } });
      void checkAvailability('smart', isLatest);
      void checkAvailability('text', isLatest);
      if (get().mode !== 'image') void loadPoseModeCapabilities();
    },

    setFolderMode(folderMode: boolean): void {
      const { capabilities, plan } = get();
      set({
        folderMode,
        ...(folderMode && plan && capabilities && defaultChoices(capabilities, plan)),
      });
    },

    changeModel(modelId: string): void {
      const { capabilities } = get();
      if (!capabilities) return;
      const choices = defaultChoices(capabilities, { modelId });
      const entered = { modelId, optionIndex: undefined, aspectRatio: undefined };
      choose('当前批次模型已冻结；请完成或新建批次。', entered, choices);
    },

    changeRatio: (aspectRatio: string) =>
      choose('当前批次画面比例已冻结；请完成或新建批次。', { aspectRatio }),

    changeOption(optionIndex: number): void {
      const aspectRatio = keptRatio(
        chosenModel(get())?.options[optionIndex]?.aspectRatios ?? [],
        get().aspectRatio,
      );
      choose('当前批次规格已冻结；请完成或新建批次。', { optionIndex }, { aspectRatio });
    },

    changeCount: (count: number) => set({ count }),
    changeSmartSource: (smartSource: SmartPoseSource) => set({ smartSource }),
    changePrompt: (textPrompt: string) => set({ textPrompt }),
    addPromptWord: (word: string) => set({ textPrompt: appendPromptWord(get().textPrompt, word) }),
    changePhoto(photo: File | null): void {
      set({ photo, customerAssetId: '', message: noMessage });
      takeOverUnfinished();
    },
  };
}
