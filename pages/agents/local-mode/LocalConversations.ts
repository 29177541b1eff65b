import { createStore } from 'zustand/vanilla';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { CanvasAgentHandoff } from '../../../contracts/values/CanvasAgentHandoff';
import { ordinaryImageModelOptions } from '../../../contracts/values/imageModels';
import { asPlainObject } from '../../../contracts/values/records';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { initialOutputDir } from '../../api/outputFolders';
import { uploadFiles } from '../../api/uploads/uploads';
import { currentAccountScope, isCurrentAccountScope } from '../../base/accountScope';
import { createPollBackoff } from '../../base/createPollBackoff';
import { isoNow } from '../../base/isoNow';
import { randomUuid } from '../../base/requestIds';
import { surroundings } from '../../base/surroundings';
import { writeIfRoom } from '../../base/writeIfRoom';
import { type Message, noMessage } from '../../ui/Tone';
import {
  type AgentConversation,
  type AgentImageRun,
  type AgentMessage,
  type ContextChanges,
  newConversation,
  selectedAssets,
} from '../conversation/AgentConversation';
import {
  type AgentWorkspaceState,
  activeConversation,
  emptyAgentView,
  offeredModels,
} from '../conversation/AgentWorkspaceState';
import { AGENT_IMAGE_ACCEPT } from '../conversation/agentAssets';
import { readHandoff } from '../conversation/readHandoff';
import { conversationStorageKey } from '../conversationStorageKey';
import { type AgentRunContext, AgentRunPass, needsRecovery } from './AgentRunPass';
import {
  type AgentPreviewAdapter,
  buildAgentChatRequest,
  MAX_LOCAL_ASSETS,
  validateGenerateImageAction,
} from './agentChat';
import { readConversations, writeConversations } from './conversationList';
import { mergeRunIntoConversation } from './mergeRunIntoConversation';
import { planAgentImageRun } from './planAgentImageRun';

const RECOVERY_MS = 15_000;

export interface LocalConversationOptions {
  api: ApiClient;
  session?: AccountSession;
  businessMode: BusinessMode;
  /** With it, replies are a demonstration and no image run is started. */
  preview?: AgentPreviewAdapter;
}

function withMessage(conversation: AgentConversation, said: Omit<AgentMessage, 'id' | 'createdAt'>) {
  const message = { ...said, id: randomUuid(), createdAt: isoNow() };
  return { ...conversation, messages: [...conversation.messages, message] };
}

/** Conversations kept on this computer. Each message gets one reply, whose image action the page carries out. */
export class LocalConversations implements AgentWorkspaceState {
  readonly #store = createStore(() => emptyAgentView);
  readonly getState = this.#store.getState;
  readonly subscribe = this.#store.subscribe;
  readonly #options: LocalConversationOptions;
  readonly #scope = currentAccountScope();
  readonly #key: string;
  readonly #planning = new Set<string>();
  readonly #busyRuns = new Set<string>();
  readonly #backoff = createPollBackoff();
  #cancelRecovery = () => {};
  #notice: Message = noMessage;
  #isRead = false;
  #isClosed = false;

  constructor(options: LocalConversationOptions) {
    this.#options = options;
    const isPreview = options.preview !== undefined;
    this.#key = conversationStorageKey(isPreview ? 'local-demo' : this.#scope.accountScope, isPreview);
  }

  start(): void {
    try {
      const stored = readConversations(this.#key);
      const merged = stored.map((one) => one.runs.reduce(mergeRunIntoConversation, one));
      const conversations = merged.length > 0 ? merged : [newConversation()];
      const storedId = surroundings.storage.getItem(`${this.#key}:active`);
      const active = conversations.find(({ id }) => id === storedId) ?? conversations[0];
      this.#store.setState({ conversations, activeId: active?.id ?? '', ready: true });
      this.#isRead = true;
    } catch (error) {
      this.#showFailure(error, '读取对话失败');
    }
    void this.#loadModels();
  }

  close(): void {
    this.#isClosed = true;
    this.#cancelRecovery();
  }

  setShown(isShown: boolean): void {
    this.#cancelRecovery();
    if (!isShown || !this.#isRead) return;
    if (!this.#options.preview) this.#recoverRuns();
    void this.#takeHandoff();
  }

  setActiveId = (activeId: string): void => {
    this.#store.setState({ activeId, planning: this.#planning.has(activeId) });
    writeIfRoom(`${this.#key}:active`, activeId);
  };

  create = async (handoff?: CanvasAgentHandoff): Promise<boolean> => {
    const assets = handoff?.assets.slice(0, MAX_LOCAL_ASSETS) ?? [];
    const conversation = {
      ...newConversation(),
      ...(handoff && { title: '来自画布的创作', canvasId: handoff.canvasId }),
      instructions: handoff?.instruction ?? '',
      assets,
      selectedAssetIds: assets.map(({ id }) => id),
    };
    const isStored = this.#tryToSave(() => this.#commit([conversation, ...this.getState().conversations]));
    if (isStored) this.setActiveId(conversation.id);
    return isStored;
  };

  patch = (changes: ContextChanges): void => {
    this.#tryToSave(() => this.#change(this.getState().activeId, (one) => ({ ...one, ...changes })));
  };

  send = async (text: string): Promise<boolean> => {
    const conversation = activeConversation(this.getState());
    const { planning, uploading } = this.getState();
    if (!conversation || !text.trim() || planning || uploading === conversation.id) return false;
    this.#planning.add(conversation.id);
    this.#store.setState({ planning: true, error: this.#notice });
    try {
      await this.#converse(conversation, text.trim());
      return true;
    } catch (error) {
      this.#showFailure(error, '对话服务暂未连接，请稍后重试');
      return false;
    } finally {
      this.#planning.delete(conversation.id);
      this.#store.setState(({ activeId }) => ({ planning: this.#planning.has(activeId) }));
    }
  };

  addFile = async (file: File, conversationId: string): Promise<boolean> => {
    const conversation = this.getState().conversations.find(({ id }) => id === conversationId);
    if (!conversation || this.getState().uploading) return false;
    const { preview, api } = this.#options;
    try {
      if (!AGENT_IMAGE_ACCEPT.split(',').includes(file.type))
        throw new UserRefusal('请选择 JPG、PNG 或 WebP 图片');
      if (file.size > 20 * 1024 * 1024) throw new UserRefusal('图片不能超过 20 MB');
      if (conversation.assets.length >= MAX_LOCAL_ASSETS) throw new UserRefusal('本段对话最多保留 32 张素材');
      this.#store.setState({ uploading: conversation.id, error: this.#notice });
      const url = preview ? await preview.upload(file) : (await uploadFiles(api, [file], 'product'))[0];
      if (!url) throw new UserRefusal('图片上传未完成');
      const id = randomUuid();
      this.#change(conversation.id, (one) => ({
        ...one,
        assets: [...one.assets, { id, name: file.name, url, kind: 'image', role: 'reference' }],
        selectedAssetIds: [...one.selectedAssetIds, id],
      }));
      return true;
    } catch (error) {
      this.#showFailure(error, '图片上传失败');
      return false;
    } finally {
      this.#store.setState({ uploading: '' });
    }
  };

  async #converse(conversation: AgentConversation, text: string): Promise<void> {
    const { preview, api } = this.#options;
    const { availableModels } = this.getState();
    const selected = selectedAssets(conversation);
    const names = selected.map(({ name, id }) => `${name}（${id}）`).join('、');
    const content = names ? `${text}\n引用素材：${names}` : text;
    const asked = withMessage(conversation, {
      role: 'user',
      content,
      assetIds: selected.map(({ id }) => id),
    });
    if (conversation.messages.length === 0) asked.title = text.slice(0, 22);
    const request = buildAgentChatRequest(asked, randomUuid(), availableModels);
    if (!availableModels.includes(conversation.settings.model)) {
      throw new UserRefusal('当前服务暂未开放所选模型，请选择可用的图片模型');
    }
    this.#change(asked.id, () => asked);
    const reply = asPlainObject(await (preview ? preview.turn(request) : api.agentTurn(request)));
    const { message } = reply;
    if (typeof message !== 'string' || !message.trim()) throw new UserRefusal('未收到有效回复，请稍后重试');
    const action = reply.action ? validateGenerateImageAction(reply.action, asked) : null;
    if (action && !availableModels.includes(action.model)) {
      throw new UserRefusal('服务返回了尚未开放的模型，请重新说明要求');
    }
    this.#change(asked.id, (one) => withMessage(one, { role: 'assistant', content: message }));
    if (!action || preview) return;
    const runId = randomUuid();
    void this.#work(runId, '正在恢复连接', (context) =>
      new AgentRunPass(planAgentImageRun(runId, action, asked, context), context).start(),
    );
  }

  #recoverRuns(): void {
    if (!this.#isCurrent()) return;
    this.#cancelRecovery = surroundings.after(RECOVERY_MS, () => this.#recoverRuns());
    for (const run of this.getState().conversations.flatMap(({ runs }) => runs)) {
      if (!needsRecovery(run) || this.#busyRuns.has(run.id) || !this.#backoff.begin(run.id)) continue;
      const pass = this.#work(run.id, '查询失败', (context) => new AgentRunPass(run, context).recover());
      void pass.then(() => this.#backoff.finish(run.id, true));
    }
  }

  /** Keeps the recovery away from a run for as long as a pass works on it. */
  async #work(runId: string, fallback: string, pass: (context: AgentRunContext) => Promise<void>) {
    const { api, session, businessMode } = this.#options;
    this.#busyRuns.add(runId);
    try {
      if (!session) throw new UserRefusal('请先登录');
      await pass({
        api,
        businessMode,
        accountScope: this.#scope.accountScope,
        operator: session.actor_user_name || '当前账号',
        outputDir: initialOutputDir('multi_image', businessMode),
        isCurrent: () => this.#isCurrent(),
        onUpdate: (run: AgentImageRun) =>
          this.#change(run.conversationId, (one) => mergeRunIntoConversation(one, run)),
      });
    } catch (error) {
      this.#showFailure(error, fallback);
    } finally {
      this.#busyRuns.delete(runId);
    }
  }

  async #loadModels(): Promise<void> {
    const { preview, api } = this.#options;
    const { models } = preview
      ? { models: ordinaryImageModelOptions.map(({ value }) => value) }
      : asPlainObject(await api.getAgentCapabilities().catch(() => null));
    if (!this.#isCurrent()) return;
    const availableModels = offeredModels(Array.isArray(models) ? models : []);
    if (availableModels.length === 0)
      this.#notice = {
        text: 'Agent 对话服务尚未连接。当前可整理素材和要求，连接后即可继续。',
        tone: 'warning',
      };
    this.#store.setState(({ error }) => ({ availableModels, error: error.text ? error : this.#notice }));
  }

  async #takeHandoff(): Promise<void> {
    try {
      const key = `${this.#key}:handoff`;
      const handoff = readHandoff(key, '画布素材未能传入，请从画布重新打开');
      if (handoff && (await this.create(handoff))) surroundings.windowStorage.removeItem(key);
    } catch (error) {
      this.#showFailure(error, '保存失败');
    }
  }

  #change(id: string, change: (conversation: AgentConversation) => AgentConversation): void {
    const { conversations } = this.getState();
    this.#commit(conversations.map((one) => (one.id === id ? { ...change(one), updatedAt: isoNow() } : one)));
  }

  /** Shown only once it is stored. */
  #commit(conversations: AgentConversation[]): void {
    if (!this.#isCurrent()) throw new UserRefusal('登录状态已改变，请重新打开 Agent');
    if (!this.#isRead) throw new UserRefusal('本地记录读取失败，为保留原记录，暂时不能写入新对话');
    writeConversations(this.#key, conversations);
    this.#store.setState({ conversations });
  }

  #tryToSave(save: () => void): boolean {
    try {
      save();
      this.#store.setState({ error: this.#notice });
      return true;
    } catch (error) {
      this.#showFailure(error, '保存失败');
      return false;
    }
  }

  #isCurrent(): boolean {
    return !this.#isClosed && (this.#options.preview !== undefined || isCurrentAccountScope(this.#scope));
  }

  #showFailure(error: unknown, fallback: string): void {
    if (this.#isCurrent()) this.#store.setState({ error: failureMessage(error, fallback) });
  }
}
