import { createStore } from 'zustand/vanilla';
import { ApiRequestError } from '../../contracts/errors/ApiRequestError';
import { UserRefusal } from '../../contracts/errors/customerMessage';
import { hasHttpScheme } from '../../contracts/values/addresses';
import { formatExactPoints } from '../../contracts/values/points';
import type { PlainRecord } from '../../contracts/values/records';
import type { ApiClient } from '../api/ApiClient';
import { repeatLostOrders } from '../api/transport/repeatLostOrders';
import { unwrapEnvelope } from '../api/transport/requestJson';
import { shareOpenOrder } from '../api/transport/shareOpenOrder';
import { uploadFiles } from '../api/uploads/uploads';
import { accountWide, isCurrentAccountScope } from '../base/accountScope';
import { announce, announced } from '../base/announce';
import { isAfterPress } from '../base/pressSeries';
import { makeClientRequestId } from '../base/requestIds';
import { shareInFlight } from '../base/shareInFlight';
import { surroundings } from '../base/surroundings';
import { withMinimumDuration } from '../base/withMinimumDuration';
import { fileAddress } from '../tasks/records/requestKey';
import { copyText } from '../ui/copyText';
import { type Message, noMessage } from '../ui/Tone';
import { NO_SCRIPT, SERVICE_OFF } from './blockers';
import { digitalHumanFailure, isTransientError, stripChannelNotice } from './digitalHumanErrors';
import { type DigitalHumanOptions, readOptions } from './options/readOptions';
import { type ReplacedFields, replacing, takingBack } from './replacedFields';
import { readReplyBool, readReplyNumber, readReplyText } from './replyReaders';
import { type ScriptRequest, scriptRequests, scriptsToWrite } from './scriptRequests';
import { STORED_FIELDS, storedScripts, storeScripts } from './storedScripts';
import {
  EMPTY_FORM,
  formNumbers,
  parseSellingPoints,
  planVoices,
  type StudioForm,
  videoRequest,
  voiceRequest,
  withDrafts,
  withOfferedChoices,
  withWishesOf,
} from './studioForm';
import { type DigitalHumanTask, isReadyAudio, taskOutcome } from './tasks/DigitalHumanTask';
import { TaskSubmitter } from './tasks/TaskSubmitter';
import { TaskTracker } from './tasks/TaskTracker';

export type Step = 'script' | 'tts' | 'video';
type Action =
  'script' | 'rewrite' | 'product_image' | 'avatar' | 'avatar_check' | 'tts' | 'video' | 'history';

interface StudioState {
  readonly step: Step;
  readonly options: DigitalHumanOptions;
  readonly loadingOptions: boolean;
  readonly optionsError: string;
  readonly form: StudioForm;
  /** One action runs at a time. */
  readonly busy: Action | null;
  readonly message: Message;
  readonly replaced: ReplacedFields | undefined;
}

/** These cost points, so their outcome is heard on every page. */
const PAID_ACTIONS: readonly Action[] = ['script', 'rewrite', 'tts', 'video'];
const SCRIPT_FIELDS = ['script', 'content', 'text', 'output'];
const CHARGE_FIELDS = ['charged_points', 'chargedPoints'];

/** Answers to clicks that go on from before the texts or voices were there: they don't pay for others. */
const JUST_WRITTEN: Message = { text: '文案刚刚写好；要再次生成，请停 3 秒再点', tone: 'warning' };
const JUST_VOICED: Message = { text: '这些文案已有音频；要再次生成，请停 3 秒再点', tone: 'warning' };
const WRITING = '数字人口播：正在生成文案';

/** The reply, unless it is a failure with status 200. */
function answered(reply: unknown): unknown {
  unwrapEnvelope(reply);
  return reply;
}

/** The reply with a paid script. */
const orderScript = (order: PlainRecord, send: (order: PlainRecord) => Promise<unknown>, missing: string) =>
  repeatLostOrders(order, async (sent) => {
    const reply = await send(sent);
    if (readReplyText(reply, SCRIPT_FIELDS)) return reply;
    answered(reply);
    throw new ApiRequestError(200, reply, { text: missing, reason: 'other' });
  });

interface StudioPlace {
  /** The studio of the account's last sign-in. It takes the scripts that an earlier one has ordered. */
  open?: Studio;
  /** The scripts of an unfinished order, by their wishes. */
  readonly written: Map<string, string>;
}

const studioPlace = accountWide<StudioPlace>(() => ({ written: new Map() }));

const success = (text: string): Message => ({ text, tone: 'success' });
const refusal = (text: string): Message => ({ text, tone: 'error' });

export const selectedReadyAudios = (
  audios: readonly DigitalHumanTask[],
  { audioIds }: StudioForm,
): DigitalHumanTask[] => audios.filter((audio) => audioIds.includes(audio.id) && isReadyAudio(audio));

/** The form and the actions of the digital-human page. */
export class Studio {
  private readonly store = createStore<StudioState>(() => ({
    step: 'script',
    options: readOptions(null),
    loadingOptions: false,
    optionsError: '',
    // With the same wishes, a script whose reply was lost costs nothing more.
    form: { ...withWishesOf(studioPlace().open?.form ?? EMPTY_FORM), ...storedScripts() },
    busy: null,
    message: noMessage,
    replaced: undefined,
  }));
  private readonly submitter: TaskSubmitter;
  readonly client: ApiClient;
  readonly tracker: TaskTracker;
  /** Settles once the lists of earlier voices and videos have been read. */
  private lists: Promise<unknown> = Promise.resolve();
  private knowsVoices = false;
  private readonly place = studioPlace();
  private lastScriptAt = 0;
  private lastVoiceAt = 0;

  constructor(client: ApiClient) {
    this.client = client;
    this.place.open = this;
    this.tracker = new TaskTracker(client, (message) => this.report(message));
    this.tracker.onAdopted = ({ audioTaskId }) => this.untick(audioTaskId);
    this.tracker.subscribe(({ tts }, { tts: before }) => {
      const known = new Set(before.filter(isReadyAudio).map(({ id }) => id));
      if (tts.some((audio) => isReadyAudio(audio) && !known.has(audio.id)))
        this.lastVoiceAt = surroundings.now();
    });
    this.submitter = new TaskSubmitter(this.tracker);
    this.store.subscribe(({ form }, { form: before }) => {
      if (STORED_FIELDS.some((name) => form[name] !== before[name])) storeScripts(form, this.tracker.scope);
    });
  }

  /** Its video is ordered, and the next press must not pay for it again. */
  private untick(audioId = ''): void {
    const { replaced } = this.getState();
    const { audioIds } = this.form;
    const others = (ids: readonly string[] = []) => ids.filter((id) => id !== audioId);
    if (audioIds.includes(audioId)) this.change({ audioIds: others(audioIds) });
    if (replaced?.before.audioIds?.includes(audioId)) {
      const before = { ...replaced.before, audioIds: others(replaced.before.audioIds) };
      this.store.setState({ replaced: { ...replaced, before } });
    }
  }

  subscribe = this.store.subscribe;
  getState = this.store.getState;

  say = (message: Message): void => this.store.setState({ message });

  /** The user has chosen a step or filled in a field, so no other step may take its place. */
  private hasBegun = false;

  goTo = (step: Step): void => {
    this.hasBegun = true;
    this.store.setState({ step, message: noMessage });
  };

  change = (changes: Partial<StudioForm>): void => {
    this.hasBegun ||= Object.keys(changes).length > 0;
    this.store.setState(({ form, options }) => ({
      form: withOfferedChoices({ ...form, ...changes }, options),
    }));
  };

  /** Fills in fields for the user. What was there can be brought back. */
  private fillIn(changes: Partial<StudioForm>): void {
    const { form, replaced } = this.getState();
    this.store.setState({ replaced: replacing(form, changes, replaced) });
    this.change(changes);
  }

  takeBack = (): void => {
    const { form, replaced } = this.getState();
    if (!replaced) return;
    this.store.setState({ replaced: takingBack(form, replaced) });
    this.change(replaced.before);
  };

  /** With the earlier voices and videos. False when another try may load more. */
  loadDigitalHumanOptions = shareInFlight(() => this.loadOptions());

  private async loadOptions(): Promise<boolean> {
    // An error stays until the answer: while loads are repeated, it would be read out each time.
    this.store.setState({ loadingOptions: true });
    let isLoaded = true;
    try {
      const options = readOptions(answered(await this.client.getDigitalHumanOptions()));
      this.store.setState({ options, optionsError: '' });
      this.change({});
      const { message } = this.getState();
      if (options.videoEnabled && options.voices.length > 0) this.say(stripChannelNotice(message));
      const lists = Promise.allSettled([this.loadVoices(), this.tracker.load('video')]);
      this.lists = lists;
      await lists;
      this.showRunningVideo();
      const earlier = Promise.allSettled([this.tracker.loadEarlierVideos()]);
      isLoaded = ![...(await lists), ...(await earlier)].some(
        (list) => list.status === 'rejected' && isTransientError(list.reason),
      );
    } catch (error) {
      isLoaded = false;
      const { text, reason } = digitalHumanFailure(error, SERVICE_OFF);
      this.store.setState({
        options: readOptions(null),
        optionsError: reason === 'expired' || isTransientError(error) ? text : SERVICE_OFF,
      });
    }
    this.store.setState({ loadingOptions: false });
    return isLoaded;
  }

  private async loadVoices(): Promise<number> {
    const count = await this.tracker.load('tts');
    this.knowsVoices = true;
    return count;
  }

  /** After a restart, a video that is being made is what the user looks for. */
  private showRunningVideo = (): void => {
    const isMade = this.tracker.getState().video.some((video) => taskOutcome(video) === 'unfinished');
    const { step, busy } = this.getState();
    if (isMade && step === 'script' && busy === null && !this.hasBegun) this.goTo('video');
  };

  addScriptToDrafts = (): void => {
    const { drafts, script } = this.form;
    const text = script.trim();
    if (text && !drafts.some((draft) => draft.text === text))
      this.change({ drafts: withDrafts(drafts, [text], 'manual') });
    this.say(text ? success('已加入文案列表。') : refusal(NO_SCRIPT));
  };

  runScriptGeneration = () =>
    this.run('script', 'AI 口播文案通道暂未开通，请联系管理员处理。', async () => {
      if (isAfterPress(this.lastScriptAt)) return JUST_WRITTEN;
      const { form } = this;
      const image = form.productImage.url;
      const points = parseSellingPoints(form.sellingPoints);
      if (!image && !form.productName.trim())
        return refusal('请填写商品或主题名称，或上传商品图让 AI 识别。');
      if (image && !hasHttpScheme(image))
        return refusal('商品图必须是服务端可访问的 http/https 地址，正式任务不支持本地路径或 base64。');
      if (!image && points.length === 0) return refusal('请至少填写一个卖点，或上传商品图让 AI 识别卖点。');
      return withMinimumDuration(this.writeScripts());
    });

  runScriptRewrite = () =>
    this.run('rewrite', 'AI 改写通道暂未开通，请联系管理员处理。', async () => {
      if (isAfterPress(this.lastScriptAt)) return JUST_WRITTEN;
      const { script, instruction, platform, duration } = this.form;
      if (!script.trim()) return refusal(NO_SCRIPT);
      if (!instruction.trim()) return refusal('请填写改写要求。');
      announce(WRITING);
      const asked = {
        current_script: script.trim(),
        rewrite_instruction: instruction.trim(),
        target_platform: platform,
        target_duration_seconds: formNumbers.duration(duration),
      };
      const order = { ...asked, client_request_id: makeClientRequestId('dh-rewrite') };
      const { rewriteDigitalHumanScript: send } = this.client;
      const reply = await withMinimumDuration(
        shareOpenOrder(asked, () => orderScript(order, send, '服务端未返回改写后的完整文案。')),
      );
      this.keepScripts([readReplyText(reply, SCRIPT_FIELDS)], script);
      const charged = readReplyText(reply, CHARGE_FIELDS);
      return success(charged ? `文案已改写，本次消耗 ${formatExactPoints(charged)} 点。` : '文案已改写。');
    });

  uploadProductImage = (file: File) =>
    this.run('product_image', undefined, async () => {
      this.change({ productImage: await this.upload(file, '请上传 JPG、PNG 或 WebP 商品图片。') });
      return success('商品图已就绪，AI 生成文案时会识别商品类型、卖点和使用场景。');
    });

  removeProductImage = (): void => {
    this.change({ productImage: EMPTY_FORM.productImage });
    this.say(noMessage);
  };

  uploadAvatarImage = (file: File) =>
    this.run('avatar', undefined, () =>
      this.unlessReplaced(this.upload(file, '请上传 JPG、PNG 或 WebP 图片。'), (photo) => {
        this.change({ photo, photoPassed: null });
        return success('数字人图片已就绪，可进行质检。');
      }),
    );

  runAvatarCheck = () =>
    this.run('avatar_check', undefined, () =>
      this.unlessReplaced(
        this.client.checkDigitalHumanAvatar({ image_url: this.form.photo.url }).then(answered),
        (reply) => {
          const photoPassed = readReplyBool(reply, ['passed']);
          this.change({ photoPassed });
          const text = readReplyText(reply, ['message']);
          return photoPassed ? success(text || '图片可用。') : refusal(text || '图片未通过质检。');
        },
      ),
    );

  /** A reply about the photo is dropped when a history record has brought another one meanwhile. */
  private async unlessReplaced<Reply>(
    asked: Promise<Reply>,
    take: (reply: Reply) => Message,
  ): Promise<Message> {
    const { photo } = this.form;
    const reply = await asked;
    return this.form.photo === photo ? take(reply) : this.getState().message;
  }

  /** `form`: as the press saw it. The price and the lists may take a while, and the user goes on. */
  submitTtsTasks = (form = this.form) =>
    this.run('tts', undefined, async () => {
      const pressedAt = surroundings.now();
      await this.lists;
      // Those that aren't listed would be ordered again.
      if (!this.knowsVoices) await this.loadVoices();
      const { asked, isAnew, kept } = planVoices(form, this.tracker.getState().tts);
      if (isAnew && (this.lastVoiceAt >= pressedAt || isAfterPress(this.lastVoiceAt))) return JUST_VOICED;
      // The form says that they are being made.
      if (asked.length === 0) return noMessage;
      // Each ticked audio becomes a paid video, so none of an earlier text or voice stays ticked.
      this.change({ audioIds: this.form.audioIds.filter((id) => kept.some((audio) => audio.id === id)) });
      const requests = asked.map((script) => voiceRequest(form, script));
      // One that the service finishes later is ticked by the user, who pays for each video.
      const tickReady = (audio: DigitalHumanTask) => {
        if (isReadyAudio(audio)) this.change({ audioIds: [...this.form.audioIds, audio.id] });
      };
      return withMinimumDuration(this.submitter.submit('tts', requests, tickReady));
    });

  submitVideoTasks = () =>
    this.run('video', undefined, () => {
      const audios = selectedReadyAudios(this.tracker.getState().tts, this.form);
      return withMinimumDuration(
        this.submitter.submit(
          'video',
          audios.map((audio) => videoRequest(this.form, audio)),
          (_video, { audioTaskId }) => this.untick(audioTaskId),
        ),
      );
    });

  loadTtsHistory = () =>
    this.run('history', '历史音频读取失败，请稍后重试。', async () => {
      const count = await this.loadVoices();
      return count > 0
        ? success(`已加载 ${count} 条历史音频任务。`)
        : { text: '暂无历史音频任务。', tone: 'neutral' };
    });

  loadDigitalHumanHistory = () =>
    this.run('history', '历史记录读取失败，请稍后重试。', async () => {
      await Promise.all([this.tracker.load('video'), this.tracker.reconcilePendingJournal()]);
      return this.getState().message;
    });

  reuseHistoryRecord = ({
    script,
    photoUrl,
    voiceId,
    emotionId,
    speed,
    volume,
    ratio,
    subtitlesOff,
    subtitleStyle,
  }: DigitalHumanTask): void => {
    if (!script || !photoUrl || !voiceId) {
      this.say(refusal('历史记录缺少文案、图片或音色，无法重新生成。'));
      return;
    }
    // The ticked audios are what the next press pays for, so none of another script may stay ticked.
    const audios = this.tracker
      .getState()
      .tts.filter((task) => isReadyAudio(task) && task.script === script && task.voiceId === voiceId);
    const isAlike = (task: DigitalHumanTask) =>
      task.emotionId === emotionId && task.speed === speed && task.volume === volume;
    const audio = audios.find(isAlike) ?? audios[0];
    this.fillIn({
      script,
      voiceId,
      emotionId,
      speed: speed || EMPTY_FORM.speed,
      volume: volume || EMPTY_FORM.volume,
      audioIds: audio ? [audio.id] : [],
      photo: { url: photoUrl, name: '历史图片', file: '' },
      photoPassed: null,
      ratio: ratio || this.form.ratio,
      subtitles: !subtitlesOff,
      subtitleStyle: subtitleStyle || this.form.subtitleStyle,
      authorized: false,
    });
    this.say(success('已填入历史记录，请重新确认授权后提交生成；重新生成会重新扣点。'));
  };

  copyRecordScript = async ({ script }: DigitalHumanTask): Promise<void> => {
    const outcomes = {
      copied: success('文案已复制。'),
      empty: refusal('这条历史记录没有可复制的文案。'),
      failed: { ...noMessage, text: script },
    };
    this.say(outcomes[await copyText(script)]);
  };

  private get form(): StudioForm {
    return this.getState().form;
  }

  /** From the background: "still running" never hides a failure, and an ended task clears only "still running". */
  private report(message: Message): void {
    const { tone } = this.getState().message;
    const applies =
      message === noMessage ? tone === 'working' : message.tone !== 'working' || tone !== 'error';
    if (applies) this.say(message);
  }

  planScripts = (): ScriptRequest[] => scriptsToWrite(this.form, this.place.written);

  private async writeScripts(): Promise<Message> {
    const { form } = this;
    const { written } = this.place;
    const requests = this.planScripts();
    const forget = ({ wish }: ScriptRequest) => written.delete(wish);
    requests.forEach(forget);
    let scripts: string[] = [];
    let charged = 0;
    announce(WRITING);
    for (const { body, wish } of requests) {
      // The next sign-in can order the others.
      if (!isCurrentAccountScope(this.tracker.scope)) return noMessage;
      const order = { ...body, client_request_id: makeClientRequestId('dh-script') };
      const { generateDigitalHumanScript: send } = this.client;
      const reply = await shareOpenOrder(wish, () => orderScript(order, send, '服务端未返回口播文案。'));
      const script = readReplyText(reply, SCRIPT_FIELDS);
      written.set(wish, script);
      const { drafts } = this.form;
      // Without those that the user has removed meanwhile.
      scripts = [...scripts.filter((text) => drafts.some((draft) => draft.text === text)), script];
      charged += readReplyNumber(reply, CHARGE_FIELDS);
      // Kept at once: it is paid for, whatever becomes of the next call.
      this.keepScripts(scripts, form.script);
    }
    scriptRequests(form).forEach(forget);
    return success(
      `已生成 ${requests.length} 条文案${charged > 0 ? `，本次消耗 ${formatExactPoints(charged)} 点` : ''}。`,
    );
  }

  /** The list takes all scripts. The box takes the first, unless its text has changed since the request. */
  private keepScripts(scripts: readonly string[], scriptBefore: string): void {
    const studio = isCurrentAccountScope(this.tracker.scope) ? this : (this.place.open ?? this);
    studio.lastScriptAt = surroundings.now();
    const { script, drafts } = studio.form;
    if (script === scriptBefore) studio.fillIn({ script: scripts[0] });
    studio.change({ drafts: withDrafts(drafts, scripts, 'ai') });
  }

  private async upload(file: File, wrongType: string): Promise<StudioForm['photo']> {
    if (!file.type.startsWith('image/')) throw new UserRefusal(wrongType);
    const [url = ''] = await uploadFiles(this.client, [file], 'reference');
    return { url, name: file.name, file: fileAddress(file) };
  }

  private async run(
    busy: Action,
    fallback: string | undefined,
    action: () => Promise<Message>,
  ): Promise<void> {
    if (this.getState().busy) return;
    this.store.setState({ busy, message: noMessage });
    const message = await action().catch((error) => digitalHumanFailure(error, fallback));
    const isPaid = PAID_ACTIONS.includes(busy);
    this.store.setState({ busy: null, message: isPaid ? announced('数字人口播', message) : message });
  }
}
