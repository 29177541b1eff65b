import { createStore } from 'zustand/vanilla';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { imageModelDisplayName } from '../../../contracts/values/imageModels';
import type { ApiClient } from '../../api/ApiClient';
import { uploadFiles } from '../../api/uploads/uploads';
import { announced } from '../../base/announce';
import { isAfterPress } from '../../base/pressSeries';
import { makeClientRequestId } from '../../base/requestIds';
import { surroundings } from '../../base/surroundings';
import { withMinimumDuration } from '../../base/withMinimumDuration';
import { saveCardResults } from '../../tasks/cards/saveCardResults';
import { GenerationV2Workflow } from '../../tasks/generation-v2/GenerationV2Workflow';
import { DEFAULT_IMAGE_WORKFLOW } from '../../tasks/generation-v2/imageWorkflows';
import { newImageRequest } from '../../tasks/generation-v2/newImageRequest';
import { isUnsent, type PendingImageRequest } from '../../tasks/generation-v2/PendingImageRequest';
import { noCapability, type RunnerCapability } from '../../tasks/generation-v2/RunnerCapability';
import type { TaskLifecycleEvent } from '../../tasks/generation-v2/TaskLifecycleEvent';
import { submitLegacyPageRequest } from '../../tasks/legacy/legacyPageRequest';
import { byAge } from '../../tasks/records/byAge';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import {
  pageTasks,
  patchGenerationTask,
  storedTask,
  TASK_STORE_CHANGE_EVENT,
} from '../../tasks/records/generationTaskStore';
import { taskKindLabel } from '../../tasks/records/recordLabels';
import { asksFor } from '../../tasks/records/requestKey';
import { isPartlyMade } from '../../tasks/records/requestStage';
import { JUST_SENT, unansweredFor, waitingText } from '../../tasks/records/unansweredRequests';
import { watchUntil } from '../../tasks/records/watchUntil';
import { SAVED_AGAIN } from '../../tasks/saving/saveResults';
import { type Message, noMessage, type Tone } from '../../ui/Tone';
import { type ImageOrder, orderedTask } from './imageOrder';
import { imageFiles, imageKey, imageRequest } from './imageRequest';
import { legacyImageRequest } from './legacyImageRequest';
import { pollProgress } from './pollProgress';
import { SAVED_MESSAGE } from './pressAnswer';
import { splitFinishedTasks } from './splitImageTask';
import { vessa35Texts } from './vessa35Texts';

interface ImageGenerationState {
  /** What the service offers of Vessa 3.5. */
  readonly capability: RunnerCapability;
  /** Requests to Vessa 3.5 whose outcome is open. */
  readonly pending: readonly PendingImageRequest[];
  /** The selected task: its status is shown above the results, and its pictures can be saved again. */
  readonly selected: GenerationTask | undefined;
  readonly isSending: boolean;
  readonly isSaving: boolean;
  /** The task of the last press. */
  readonly ordered: string;
  /** A message that no card shows. */
  readonly message: Message;
}

/**
 * The image page's logic without its form: sends each order on its model's route, keeps one task selected, and
 * holds messages that belong to no card. The requests themselves are in the task store.
 */
export class ImageGeneration {
  private readonly store = createStore<ImageGenerationState>(() => ({
    capability: noCapability('正在获取可用选项'),
    pending: [],
    selected: undefined,
    isSending: false,
    isSaving: false,
    ordered: '',
    message: noMessage,
  }));
  private readonly api: ApiClient;
  private readonly businessMode: BusinessMode;
  private readonly vessa35: GenerationV2Workflow;
  private isOpen = false;
  /** When a waiting request was last continued. */
  private continuedAt = 0;
  private stopWatching = () => {};

  constructor(api: ApiClient, businessMode: BusinessMode) {
    this.api = api;
    this.businessMode = businessMode;
    const onNotice = (message: Message) => this.change({ message });
    const page = { draftRevisionRef: { current: 0 }, onEvent: showProgress, onNotice };
    this.vessa35 = new GenerationV2Workflow({
      apiClient: api,
      businessMode,
      pendingWorkflow: DEFAULT_IMAGE_WORKFLOW,
      texts: vessa35Texts,
      page: () => page,
    });
    this.vessa35.subscribe(({ capability, pending }, earlier) => {
      if (capability !== earlier.capability) this.change({ capability });
      if (pending !== earlier.pending) this.change({ pending });
    });
  }

  subscribe = this.store.subscribe;
  getState = this.store.getState;

  start(): void {
    this.isOpen = true;
    surroundings.events.addEventListener(TASK_STORE_CHANGE_EVENT, this.followStore);
    this.followStore();
    this.vessa35.start();
  }

  stop(): void {
    this.isOpen = false;
    surroundings.events.removeEventListener(TASK_STORE_CHANGE_EVENT, this.followStore);
    this.vessa35.stop();
    this.stopWatching();
  }

  /** Clears the last message, and stops a Vessa 3.5 request that is still being prepared. */
  formChanged = (): void => {
    this.vessa35.invalidateQuote();
    if (this.state.ordered || this.state.message.text) this.change({ ordered: '', message: noMessage });
  };

  /** Selects a task whose card was opened. */
  restore = (selected: GenerationTask, images: readonly string[]): void => {
    const restored: Message = { text: `已恢复 ${images.length} 张图片`, tone: 'success' };
    // Without pictures the line follows the task, as after a press.
    this.change({ selected, ordered: selected.id, message: images.length > 0 ? restored : noMessage });
  };

  generate = async (order: ImageOrder): Promise<void> => {
    if (this.state.isSending) return;
    const refusal = missingInput(order);
    if (refusal) return this.tell(refusal, 'error');
    this.change({ isSending: true, message: noMessage });
    const sent = this.send(order).catch(this.showFailure);
    await withMinimumDuration(sent);
    this.change({ isSending: false });
  };

  /** Prices and sends the waiting request of this id. Its reference pictures are uploaded already. */
  continueRequest = async (id: string, outputDir: string): Promise<void> => {
    if (this.state.isSending) return;
    this.continuedAt = surroundings.now();
    this.change({ isSending: true, message: noMessage, ordered: id });
    await withMinimumDuration(this.vessa35.recoverPending([id], { outputDir }));
    this.change({ isSending: false });
  };

  cancelUnsent = (): Promise<void> => this.vessa35.cancelPending();

  /** Saves the selected pictures again, into the folder that the page shows. */
  saveSelected = async (folder: string): Promise<void> => {
    const { selected, isSaving } = this.state;
    if (!selected || isSaving) return;
    this.change({ isSaving: true, message: noMessage });
    const { resultImages: images = [] } = selected;
    const message = await saveCardResults({
      task: { ...selected, outputDir: folder || selected.outputDir },
      images,
      target: 'own folder',
      isPartial: isPartlyMade(selected),
      baseName: `${this.businessMode}_multi_image`,
    }).catch(failureMessage);
    const said =
      message.tone === 'success' && message.text !== SAVED_AGAIN
        ? { ...message, text: SAVED_MESSAGE }
        : message;
    this.change({ isSaving: false, message: said.text ? announced(taskKindLabel(selected), said) : said });
  };

  /** Shows the selected pictures' files in the system file manager. */
  openFolder = async (): Promise<void> => {
    const folder = this.state.selected?.outputDir ?? '';
    await orvanta.openPath(folder).catch(this.showFailure);
  };

  private get state(): ImageGenerationState {
    return this.store.getState();
  }

  private change(changes: Partial<ImageGenerationState>): void {
    this.store.setState(changes);
  }

  private tell(text: string, tone: Tone): void {
    this.change({ message: { text, tone } });
  }

  /** Says why a press orders nothing, until it would. */
  private refuse(text: string, isTaken: () => boolean): void {
    const message: Message = { text, tone: 'warning' };
    this.change({ message });
    this.stopWatching();
    this.stopWatching = watchUntil(isTaken, () => {
      if (this.state.message === message) this.change({ message: noMessage });
    });
  }

  private showFailure = (error: unknown): void => this.change({ message: failureMessage(error) });

  private async send(order: ImageOrder): Promise<void> {
    // The form can lack the pictures of the continued request, so the keys don't tell.
    const isContinued = () => isAfterPress(this.continuedAt);
    if (isContinued()) return this.refuse(JUST_SENT, () => !isContinued());
    const key = imageKey(order, this.businessMode);
    // With full storage a sent request can lack a card and exist only in the journal.
    const findOpen = () =>
      unansweredFor([key], [...this.state.pending, ...pageTasks('multi_image', this.businessMode)]);
    const open = findOpen();
    if (open) {
      void this.vessa35.recoverPending([open.id]);
      this.change({ selected: open, ordered: open.id });
      return this.refuse(waitingText(open, '这份图片任务正在处理，结果会自动更新'), () => !findOpen());
    }
    if (order.form.model === 'image_gpt_2_5') return this.sendVessa35(order, key);
    const task = orderedTask(order, makeClientRequestId(this.idPrefix), this.businessMode);
    this.change({ selected: task, ordered: task.id });
    const { step, message, reason } = await submitLegacyPageRequest(legacyImageRequest(this.api, order, task))
      .answered;
    // With full storage there is no card to say it.
    if (step === 'failed' && !storedTask(task.id))
      this.change({ message: { text: message, tone: 'error', reason } });
  }

  /** One request for all pictures. Its card shows once the reference pictures are uploaded. */
  private async sendVessa35(order: ImageOrder, key: string): Promise<void> {
    const { outputDir } = order;
    if (!outputDir) throw new UserRefusal('请先选择保存目录，再生成图片');
    const { ordered } = this.state;
    // The user may have opened another card while the pictures were uploaded.
    const select = (task: GenerationTask) => {
      if (this.state.ordered === ordered) this.change({ selected: task, ordered: task.id });
    };
    const unsent = this.state.pending.find((entry) => isUnsent(entry) && asksFor(entry, key));
    if (unsent) select(unsent);
    else if (order.images.length > 0) this.tell('正在上传素材', 'working');
    const build = async (): Promise<PendingImageRequest[]> => {
      const urls = await uploadFiles(this.api, imageFiles(order), 'product');
      const id = makeClientRequestId(`${this.idPrefix}-gpt25`);
      const task = orderedTask(order, id, this.businessMode);
      this.change({ message: noMessage });
      select(task);
      const files = { baseName: `${this.businessMode}_multi_image` };
      const request = imageRequest(order, this.businessMode, id, urls);
      return [newImageRequest({ ...task, resultFiles: files }, request)];
    };
    await this.vessa35.beginQuote(build, { asked: [key], outputDir, allowsAnother: true });
    const { selected, pending } = this.state;
    // The form has changed before the request was stored.
    if (!pending.some(({ id }) => id === selected?.id)) this.followStore();
  }

  private get idPrefix(): string {
    return `${this.businessMode}-multi-image`;
  }

  /** Refreshes the selected task from the store; without one, selects the first card's. */
  private followStore = (): void => {
    const tasks = pageTasks('multi_image', this.businessMode);
    const { selected } = this.state;
    const isSelected = ({ id }: GenerationTask) => id === selected?.id;
    const isFirstPart = ({ id }: GenerationTask) => id === `${selected?.id}-1`;
    const current = tasks.find(isSelected) ?? tasks.find(isFirstPart) ?? tasks.sort(byAge)[0];
    if (current !== selected) this.change({ selected: current });
    // Deferred until after the write, when the writer has released its claim.
    surroundings.after(0, () => this.isOpen && splitFinishedTasks(this.businessMode));
  };
}

/** The service doesn't say how far a picture is. */
function showProgress({ state, task: { id, createdAt } }: TaskLifecycleEvent): void {
  const polls = (surroundings.now() - Date.parse(createdAt ?? '')) / 3_000;
  if (state === 'accepted') patchGenerationTask(id, { progress: pollProgress(Math.floor(polls) || 0) });
}

function missingInput({ form: { prompt, model }, images }: ImageOrder): string {
  if (prompt.trim()) return '';
  if (images.length === 0) return '请先输入提示词或上传参考图';
  if (model === 'image_gpt_2_5') return '请填写有效生成提示词';
  const needsPrompt = model === 'image_nanoBanana2_1' || model === 'image_vessa2_5';
  return needsPrompt ? `${imageModelDisplayName(model)} 需要填写提示词` : '';
}
