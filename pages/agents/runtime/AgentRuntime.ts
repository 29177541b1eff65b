import { createStore } from 'zustand/vanilla';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { CanvasAgentHandoff } from '../../../contracts/values/CanvasAgentHandoff';
import { isSameJson } from '../../../contracts/values/records';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { uploadFiles } from '../../api/uploads/uploads';
import { currentAccountScope, isCurrentAccountScope } from '../../base/accountScope';
import { openOrders } from '../../base/reportOrders';
import { randomUuid } from '../../base/requestIds';
import { surroundings } from '../../base/surroundings';
import { writeIfRoom } from '../../base/writeIfRoom';
import { fileAddress } from '../../tasks/records/requestKey';
import { type Message, noMessage } from '../../ui/Tone';
import { type ContextChanges, defaultAgentSettings, selectedAssets } from '../conversation/AgentConversation';
import {
  type AgentWorkspaceState,
  activeConversation,
  emptyAgentView,
  offeredModels,
} from '../conversation/AgentWorkspaceState';
import { classifyAgentUpload, toWireAssetRef, uploadKindOf } from '../conversation/agentAssets';
import { readHandoff } from '../conversation/readHandoff';
import { isTurnFinished } from '../conversation/reduceTurnEvent';
import { handoffStorageKey } from '../conversationStorageKey';
import { LocalSteps } from '../local-steps/LocalSteps';
import {
  type AgentConversationDetail,
  type AgentMessageRequest,
  type AgentRuntimeClient,
  agentRuntimeClient,
} from './agentRuntimeClient';
import { ContextDrafts } from './ContextDrafts';
import { mapAgentConversation, mergeServerConversation } from './mergeServerConversation';
import {
  type AgentPendingMessage,
  overdueMessages,
  pendingMessages,
  readableMessages,
} from './pendingMessages';
import { TurnFollower } from './TurnFollower';
import { TurnResults } from './TurnResults';
import { withLateResults } from './withLateResults';

const POLL_MS = 8_000;
const COUNT_MS = 100;
const MAX_REFERENCES = 100;

const addressOf = ({ url, asset_id }: AgentMessageRequest['references'][number]): string =>
  url ?? asset_id ?? '';

/** A photo that was added again has another address, and after a restart only its address is known. */
const isSameMessage = (a: AgentPendingMessage, b: AgentPendingMessage): boolean =>
  a.conversationId === b.conversationId &&
  isSameJson([a.body.text, a.body.context], [b.body.text, b.body.context]) &&
  a.body.references.length === b.body.references.length &&
  a.body.references.every((reference, place) => {
    const other = b.body.references[place];
    const isSameFile = a.files !== undefined && a.files[place] === b.files?.[place];
    return isSameFile || (other && addressOf(reference) === addressOf(other));
  });

/** The signed-in account's conversations with the service's agent. Made for one sign-in, and closed with it. */
export class AgentRuntime implements AgentWorkspaceState {
  readonly #store = createStore(() => emptyAgentView);
  readonly getState = this.#store.getState;
  readonly subscribe = this.#store.subscribe;
  readonly #scope = currentAccountScope();
  readonly #activeKey = `orvx-agent-active-v1:${this.#scope.accountScope}`;
  readonly #drafts = new ContextDrafts(this.#scope.accountScope);
  readonly #api: ApiClient;
  readonly #businessMode: BusinessMode;
  readonly #client: AgentRuntimeClient;
  readonly #results: TurnResults;
  readonly #turns: TurnFollower;
  readonly #localSteps: LocalSteps;
  /** Refreshes in flight, each with the one that was asked for meanwhile. */
  readonly #refreshes = new Map<string, { withStreams: boolean } | null>();
  /** What was uploaded to each address, to recognise a message whose photo was added again. */
  readonly #files = new Map<string, string>();
  #cancelLoad = () => {};
  #cancelPoll = () => {};
  #cancelCount: (() => void) | undefined;
  #savedContexts = 0;
  /** The error line of a call that is repeated by itself, until it succeeds, or of a message that is looked for. */
  #outage: { call: string; error: Message } | null = null;
  #isClosed = false;
  #isShown = false;
  #isTakingHandoff = false;
  /** The creation that was asked for last, while it lasts. */
  #creation: symbol | null = null;

  constructor(api: ApiClient, session: AccountSession, businessMode: BusinessMode) {
    this.#api = api;
    this.#businessMode = businessMode;
    this.#client = agentRuntimeClient(api);
    const shared = {
      client: this.#client,
      scope: this.#scope,
      isCurrent: this.#isCurrent,
      showFailure: this.#showFailure,
      refresh: this.#refresh,
    };
    this.#results = new TurnResults(this.#store, this.#scope.accountScope, businessMode);
    this.#turns = new TurnFollower({ ...shared, store: this.#store, results: this.#results });
    const [showOutage, endOutage] = [this.#showOutage, this.#endOutage];
    this.#localSteps = new LocalSteps({ ...shared, api, session, showOutage, endOutage });
  }

  start(): void {
    try {
      this.#drafts.load();
      this.subscribe(this.#countOpen);
      this.#schedulePoll();
      void this.#load();
    } catch (error) {
      this.#showFailure(error);
    }
  }

  close(): void {
    this.#isClosed = true;
    this.#cancelLoad();
    this.#cancelPoll();
    this.#cancelCount?.();
    this.#tellOpen(0);
    this.#turns.close();
    this.#localSteps.abort();
  }

  /** While the page is hidden, only conversations with unfinished work are followed. */
  setShown(isShown: boolean): void {
    this.#isShown = isShown;
    void this.#takeHandoff();
  }

  setActiveId = (activeId: string): void => {
    if (!activeId || !this.#isCurrent()) return;
    this.#show(activeId);
    writeIfRoom(this.#activeKey, activeId);
    void this.#refresh(activeId);
  };

  create = async (handoff?: CanvasAgentHandoff): Promise<boolean> => {
    if (!this.#isCurrent()) return false;
    const left = this.getState().activeId;
    // What is written from now on is meant for the new one.
    this.#show('');
    const creation = Symbol();
    this.#creation = creation;
    if (this.getState().ready) this.#store.setState({ error: noMessage });
    try {
      const material = handoff && {
        canvas_id: handoff.canvasId,
        references: handoff.assets.map(toWireAssetRef),
        selected_asset_ids: handoff.assets.map(({ id }) => id),
      };
      const context = {
        settings: defaultAgentSettings,
        instructions: handoff?.instruction ?? '',
        ...material,
      };
      const detail = await this.#client.create(context, handoff ? '来自画布的创作' : '新的创作');
      if (!this.#isCurrent()) return false;
      const { id } = this.#merge(detail);
      // The user may have opened another one meanwhile, or come from the canvas.
      const isReplaced = this.#creation !== null && this.#creation !== creation;
      if (!this.getState().activeId && !isReplaced) this.setActiveId(id);
      return true;
    } catch (error) {
      if (!this.getState().activeId) this.#reopen(left);
      this.#showFailure(error);
      return false;
    } finally {
      if (this.#creation === creation) this.#creation = null;
    }
  };

  send = async (text: string): Promise<boolean> => {
    const conversation = activeConversation(this.getState());
    if (!conversation || !text.trim() || this.getState().planning || !this.#isCurrent()) return false;
    const { id: conversationId, settings, instructions, canvasId } = conversation;
    this.#store.setState({ planning: true, error: noMessage });
    try {
      const references = selectedAssets(conversation).map(toWireAssetRef);
      if (references.length > MAX_REFERENCES) throw new UserRefusal('每条消息最多引用 100 个素材');
      const context = { settings, instructions, ...(canvasId && { canvas_id: canvasId }) };
      const body = { text: text.trim(), client_request_id: randomUuid(), references, context };
      const files = references.map(
        (reference) => this.#files.get(addressOf(reference)) ?? addressOf(reference),
      );
      const businessMode = this.#businessMode;
      const message = { conversationId, body, files, businessMode, sentAt: surroundings.now() };
      const earlier = pendingMessages.read(this.#scope).find((other) => isSameMessage(other, message));
      if (earlier) {
        const refusal = new UserRefusal('相同消息正在查询原请求，不会重复发送');
        this.#showOutage(earlier.body.client_request_id, refusal);
        return false;
      }
      // After the check: a refresh during this wait may find the pending message and remove it from the journal.
      await this.#flushContextDraft(conversationId);
      if (!this.#isCurrent()) return false;
      pendingMessages.put({ ...message, sentAt: surroundings.now() }, this.#scope);
      return await this.#turns.sendPendingMessage(conversationId, body);
    } catch (error) {
      this.#showFailure(error);
      return false;
    } finally {
      this.#store.setState({ planning: false });
    }
  };

  patch = (changes: ContextChanges, conversationId = this.getState().activeId): void => {
    if (!conversationId || !this.#isCurrent()) return;
    const { selectedAssetIds, ...rest } = changes;
    try {
      this.#drafts.edit(conversationId, { ...rest, selected_asset_ids: selectedAssetIds });
      this.#store.setState(({ conversations }) => ({
        conversations: conversations.map((one) => (one.id === conversationId ? { ...one, ...changes } : one)),
      }));
    } catch (error) {
      this.#showFailure(error);
    }
  };

  addFile = async (file: File, conversationId: string): Promise<boolean> => {
    if (this.getState().uploading) return false;
    try {
      if (!conversationId) throw new UserRefusal('对话正在打开，请稍后再添加素材');
      const kind = classifyAgentUpload(file);
      this.#store.setState({ uploading: conversationId, error: noMessage });
      const [url] = await uploadFiles(this.#api, [file], uploadKindOf(kind));
      if (!this.#isCurrent()) return false;
      if (!url) throw new UserRefusal('素材上传未完成');
      this.#files.set(url, fileAddress(file));
      const reference = { asset_id: randomUuid(), name: file.name, url, kind, role: 'reference' as const };
      const detail = await this.#client.patch(conversationId, { references: [reference] });
      this.#savedContexts += 1;
      if (!this.#isCurrent()) return false;
      const { assets, selectedAssetIds } = this.#merge(detail);
      const added = assets.find((asset) => asset.url === url);
      const selection = new Set([...selectedAssetIds, ...(added ? [added.id] : [])]);
      this.patch({ selectedAssetIds: [...selection].slice(-MAX_REFERENCES) }, conversationId);
      return true;
    } catch (error) {
      this.#showFailure(error);
      return false;
    } finally {
      this.#store.setState({ uploading: '' });
    }
  };

  stop = async (turnId: string): Promise<void> => {
    try {
      await this.#client.stop(turnId);
      this.#localSteps.abort(turnId);
      const turn = this.getState().turns[turnId];
      if (turn) await this.#refresh(turn.conversationId);
    } catch (error) {
      this.#showFailure(error);
    }
  };

  #show(activeId: string): void {
    const left = this.getState().activeId;
    // It may not be read again.
    if (left !== activeId) this.#endOutage(left);
    this.#store.setState({ activeId });
  }

  /** Opens the first conversation of the list if the given one isn't there. */
  #reopen(id: string | null): void {
    const ids = this.getState().conversations.map((one) => one.id);
    this.setActiveId(ids.find((known) => known === id) ?? ids[0] ?? '');
  }

  readonly #isCurrent = (): boolean => !this.#isClosed && isCurrentAccountScope(this.#scope);

  readonly #showFailure = (error: unknown): void => {
    if (!this.#isCurrent()) return;
    this.#store.setState({ error: failureMessage(error, '连接中断，系统会继续查询原对话') });
  };

  readonly #showOutage = (call: string, error: unknown): void => {
    this.#showFailure(error);
    this.#outage = { call, error: this.getState().error };
  };

  readonly #endOutage = (call: string): void => {
    if (this.#outage?.call !== call) return;
    if (this.#outage.error === this.getState().error) this.#store.setState({ error: noMessage });
    this.#outage = null;
  };

  async #load(): Promise<void> {
    let isLoaded = false;
    try {
      const [skills, { items }] = await Promise.all([this.#client.skills(), this.#client.list()]);
      if (!this.#isCurrent()) return;
      const ready = skills.ready !== false;
      const error: Message = ready
        ? noMessage
        : { text: 'Agent 对话服务尚未配置完成，当前可以整理素材和要求。', tone: 'warning' };
      this.#store.setState({ availableModels: offeredModels(skills.models), ready, error });
      isLoaded = (await this.#fillList(items)) && ready;
    } catch (error) {
      this.#showFailure(error);
    }
    if (!isLoaded && this.#isCurrent())
      this.#cancelLoad = surroundings.after(POLL_MS, () => void this.#load());
  }

  async #fillList(items: AgentConversationDetail[]): Promise<boolean> {
    if (!this.getState().activeId) {
      // A poll for a pending message can bring its conversation before the list, and is newer than the list.
      const known = this.getState().conversations.map(({ id }) => id);
      for (const item of [...items].reverse()) {
        if (!known.includes(mapAgentConversation(item).id)) this.#merge(item);
      }
      if (!this.#creation) this.#reopen(surroundings.storage.getItem(this.#activeKey));
    }
    // First, so that a user who comes from the canvas gets no empty conversation besides.
    await this.#takeHandoff();
    return this.getState().conversations.length > 0 || this.create();
  }

  async #takeHandoff(): Promise<void> {
    if (!this.#isShown || !this.getState().ready || this.#isTakingHandoff || !this.#isCurrent()) return;
    this.#isTakingHandoff = true;
    try {
      const key = handoffStorageKey(this.#scope.accountScope);
      const handoff = readHandoff(key, '画布素材读取失败');
      if (handoff && (await this.create(handoff))) surroundings.windowStorage.removeItem(key);
    } catch (error) {
      this.#showFailure(error);
    } finally {
      this.#isTakingHandoff = false;
    }
  }

  #merge(detail: AgentConversationDetail) {
    const served = mapAgentConversation(detail);
    const conversations = mergeServerConversation(this.getState(), served, this.#drafts.get(served.id));
    this.#store.setState({ conversations });
    return conversations.find(({ id }) => id === served.id) ?? served;
  }

  readonly #refresh = async (id: string, withStreams = true): Promise<void> => {
    if (!this.#isCurrent()) return;
    if (this.#refreshes.has(id)) {
      this.#refreshes.set(id, { withStreams: withStreams || Boolean(this.#refreshes.get(id)?.withStreams) });
      return;
    }
    this.#refreshes.set(id, null);
    try {
      const savedBefore = this.#savedContexts;
      // Until the reply arrives the computer may sleep, its clock be set, or another message be sent.
      const overdue = overdueMessages(this.#scope);
      const detail = await this.#client.detail(id);
      if (!this.#isCurrent()) return;
      // A reply older than a saved change would undo it on the screen, so ask again.
      if (savedBefore !== this.#savedContexts) return void this.#refresh(id, withStreams);
      const { assets } = this.#merge(detail);
      this.#closeArrivedMessages(id, detail, overdue);
      const { turns } = this.getState();
      for (const turn of withLateResults(turns, detail.turns, assets, this.#results.read())) {
        this.#store.setState((view) => ({ turns: { ...view.turns, [turn.id]: turn } }));
        void this.#results.save(turn);
      }
      if (withStreams) this.#turns.follow(id, detail.turns);
      const runIds = (detail.pending_local_runs ?? []).flatMap((run) => run.run_id ?? run.id ?? []);
      this.#localSteps.sync(id, runIds);
      this.#endOutage(id);
    } catch (error) {
      this.#showOutage(id, error);
    } finally {
      const next = this.#refreshes.get(id);
      this.#refreshes.delete(id);
      if (next) void this.#refresh(id, next.withStreams);
    }
  };

  #closeArrivedMessages(id: string, { turns }: AgentConversationDetail, overdue: readonly string[]): void {
    for (const pending of pendingMessages.read(this.#scope)) {
      const { conversationId, body, businessMode } = pending;
      const turn = turns?.find(({ client_request_id: requestId }) => requestId === body.client_request_id);
      if (turn) this.#turns.stopWaiting(body.client_request_id, 'arrived');
      if (!turn && conversationId === id && overdue.includes(body.client_request_id)) {
        this.#turns.stopWaiting(body.client_request_id, 'missing');
        pendingMessages.remove([body.client_request_id], this.#scope);
        this.#endOutage(body.client_request_id);
      }
      const turnId = turn?.turn_id ?? turn?.id ?? '';
      if (!turn || !this.#results.expect(conversationId, turnId, businessMode)) continue;
      pendingMessages.remove([body.client_request_id], this.#scope);
      this.#endOutage(body.client_request_id);
      this.#store.setState({
        arrived: { requestId: body.client_request_id, conversationId, text: body.text },
      });
    }
  }

  async #flushContextDraft(conversationId: string): Promise<void> {
    const draft = this.#drafts.get(conversationId);
    if (!draft) return;
    await this.#client.patch(conversationId, draft);
    this.#savedContexts += 1;
    if (this.#isCurrent()) this.#drafts.drop(conversationId, draft);
  }

  readonly #countOpen = (): void => {
    this.#cancelCount ??= surroundings.after(COUNT_MS, () => {
      this.#cancelCount = undefined;
      if (this.#isCurrent()) this.#tellOpen(readableMessages(this.#scope).length + this.#results.countOpen());
    });
  };

  /** For the sign-in screen. The pages of both markets follow the same turns, so they share one count. */
  #tellOpen(count: number): void {
    openOrders().setState((counts) => new Map(counts).set(this.#scope, count), true);
  }

  #schedulePoll(): void {
    this.#cancelPoll = surroundings.after(POLL_MS, () => {
      if (!this.#isCurrent()) return;
      this.#schedulePoll();
      this.#poll();
    });
  }

  #poll(): void {
    this.#countOpen();
    for (const id of this.#drafts.conversationIds) {
      const call = `draft ${id}`;
      this.#flushContextDraft(id).then(
        () => this.#endOutage(call),
        (error) => this.#showOutage(call, error),
      );
    }
    const { activeId, turns } = this.getState();
    try {
      const running = Object.values(turns).filter((turn) => !isTurnFinished(turn));
      const waiting = [...pendingMessages.read(this.#scope), ...running].map((one) => one.conversationId);
      for (const id of new Set([this.#isShown ? activeId : '', ...waiting, ...this.#results.retry()]))
        if (id) void this.#refresh(id);
    } catch (error) {
      this.#showFailure(error);
    }
  }
}
