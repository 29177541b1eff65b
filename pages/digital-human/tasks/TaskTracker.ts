import { createStore } from 'zustand/vanilla';
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { textList } from '../../../contracts/values/fieldText';
import { parseServerTime } from '../../../contracts/values/stamps';
import type { ApiClient } from '../../api/ApiClient';
import { announceQuotaChange } from '../../api/quotaChange';
import { isGatewayReply } from '../../api/taskReply';
import { currentAccountScope, isCurrentAccountScope } from '../../base/accountScope';
import { createPollBackoff } from '../../base/createPollBackoff';
import { readStoredJson } from '../../base/readStoredJson';
import { reportOrders } from '../../base/reportOrders';
import { surroundings } from '../../base/surroundings';
import { writeIfRoom } from '../../base/writeIfRoom';
import { type Message, noMessage } from '../../ui/Tone';
import { digitalHumanFailure, isTransientError } from '../digitalHumanErrors';
import {
  type DigitalHumanTask,
  findTaskByClientRequestId,
  historyItemsOf,
  isTaskList,
  mergeTaskRecords,
  readTask,
  type TaskKind,
  taskOutcome,
} from './DigitalHumanTask';
import { type DigitalHumanPendingEntry, isMissing, pendingJournal } from './pendingJournal';
import { callsOf } from './taskCalls';

/** Not per account: hiding holds for the computer. */
const HIDDEN_KEY = 'orvx.digitalHuman.hiddenTaskIds';
const HIDDEN_LIMIT = 2000;
const POLL_MS = 3000;
const RECONCILE_MS = 30_000;
const QUERIES_AT_ONCE = 3;
const PAGE_SIZE = 50;
const SHOWN_VIDEOS = 20;
const SEARCHED_RECORDS = 250;

const QUERY_TEXTS = {
  tts: { waiting: '音频仍在生成中，页面会继续自动刷新。', failed: '音频任务查询失败，请稍后重试。' },
  video: { waiting: '视频仍在生成中，页面会继续自动刷新。', failed: '视频任务查询失败，请稍后重试。' },
};

export interface TrackerState {
  /** Newest first. A video without an id is a placeholder for a request that the service hasn't named yet. */
  readonly tts: readonly DigitalHumanTask[];
  readonly video: readonly DigitalHumanTask[];
  /** Null until it could be read. */
  readonly history: readonly DigitalHumanTask[] | null;
  /** The videos before those. They aren't shown, but tell which voices have one. */
  readonly earlier: readonly DigitalHumanTask[];
}

const readHiddenTaskIds = (): string[] => textList(readStoredJson(HIDDEN_KEY));

/** Keeps the voice and video tasks current, and finds the tasks of journal entries in the service's lists. */
export class TaskTracker {
  private readonly store = createStore<TrackerState>(() => ({
    tts: [],
    video: [],
    history: null,
    earlier: [],
  }));
  private readonly backoff = createPollBackoff();
  private readonly lastQueries = new Map<string, number>();
  private readonly hidden = new Set(readHiddenTaskIds());
  private readonly querying = new Set<string>();
  private readonly report: (message: Message) => void;
  readonly scope = currentAccountScope();
  readonly client: ApiClient;
  /** The task of a request whose reply was lost has been found. */
  onAdopted: (entry: DigitalHumanPendingEntry) => void = () => {};

  constructor(client: ApiClient, report: (message: Message) => void) {
    this.client = client;
    this.report = report;
  }

  subscribe = this.store.subscribe;
  getState = this.store.getState;

  /** Polls and reconciles until the returned function is called. */
  start(): () => void {
    const stops = [
      this.repeat(POLL_MS, () => this.poll()),
      this.repeat(RECONCILE_MS, () => this.reconcilePendingJournal()),
      this.reportEnds(),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }

  /** The studio announces what was submitted. Records that were over when they were loaded are no news. */
  private reportEnds(): () => void {
    const followed = new Set<string>();
    const idOf = ({ id, requestId }: DigitalHumanTask) => id || requestId;
    const follow = () => {
      const { tts, video } = this.getState();
      for (const task of [...tts, ...video]) if (taskOutcome(task) === 'unfinished') followed.add(idOf(task));
    };
    return reportOrders({
      subscribe: (listener) =>
        this.subscribe(() => {
          follow();
          listener();
        }),
      read: () =>
        Object.entries({ 口播音频: this.getState().tts, 口播视频: this.getState().video }).flatMap(
          ([label, tasks]) =>
            tasks
              .filter((task) => followed.has(idOf(task)))
              .map((task) => ({
                id: idOf(task),
                label,
                step: taskOutcome(task) === 'unfinished' ? 'finishing' : 'ended',
                outcome: () =>
                  taskOutcome(task) === 'done'
                    ? { made: 1 }
                    : { failure: ['生成失败', task.failure].filter(Boolean).join('，') },
              })),
        ),
      madeText: (count) => `已生成 ${count} 个`,
    });
  }

  /** Merges a record into its task or its placeholder; a new one goes first. */
  upsertTask(task: DigitalHumanTask): void {
    if (this.hidden.has(task.id)) return;
    const isSame = ({ id, requestId }: DigitalHumanTask) =>
      id ? id === task.id : requestId === task.requestId;
    const list = this.getState()[task.kind];
    const known = list.find(isSame);
    // A slow submit or list reply must not take a finished task back.
    if (known?.id && taskOutcome(known) !== 'unfinished' && taskOutcome(task) === 'unfinished') return;
    const merged = known
      ? mergeTaskRecords(task.id && !known.id ? { ...known, step: '' } : known, task)
      : task;
    const tasks = known
      ? list.flatMap((other) => (other === known ? [merged] : isSame(other) ? [] : [other]))
      : [task, ...list];
    this.store.setState({ [task.kind]: tasks });
  }

  /** Loads the newest records of a kind, and answers how many are shown. */
  async load(kind: TaskKind): Promise<number> {
    const tasks = this.shown(await (kind === 'tts' ? this.listAll(kind) : this.list(kind, SHOWN_VIDEOS, 0)));
    if (kind === 'video') this.store.setState({ history: tasks });
    const named = tasks.filter(({ id }) => id);
    for (const task of named.toReversed()) this.upsertTask(task);
    return named.length;
  }

  async loadEarlierVideos(): Promise<void> {
    this.store.setState({ earlier: this.shown(await this.listAll('video', SHOWN_VIDEOS)) });
  }

  private shown = (tasks: readonly DigitalHumanTask[]) => tasks.filter(({ id }) => !this.hidden.has(id));

  /** Nothing is sent: the service keeps the task. */
  hide(taskId: string): void {
    this.hidden.add(taskId);
    writeIfRoom(
      HIDDEN_KEY,
      JSON.stringify([...new Set([...readHiddenTaskIds(), taskId])].slice(-HIDDEN_LIMIT)),
    );
    this.store.setState(({ tts, video, history, earlier }) => ({
      tts: this.shown(tts),
      video: this.shown(video),
      history: history && this.shown(history),
      earlier: this.shown(earlier),
    }));
  }

  /** Adopts the listed tasks of open journal entries. The others stay open. */
  async reconcilePendingJournal(): Promise<void> {
    let entries: DigitalHumanPendingEntry[];
    try {
      entries = pendingJournal.read(this.scope);
    } catch {
      return this.report({ text: '本地任务记录需修复，已保留原记录，暂不提交同类任务。', tone: 'error' });
    }
    for (const kind of ['tts', 'video'] as const) {
      // A failed read is repeated by the next pass.
      await this.adopt(
        kind,
        entries.filter((entry) => entry.kind === kind),
      ).catch(() => {});
    }
  }

  /** Ends the entries that never reached the service, so that the same can be ordered again. */
  private endMissing(
    entries: Iterable<DigitalHumanPendingEntry>,
    begunAt: number,
    oldestListed: number,
  ): void {
    for (const entry of entries) {
      if (!isMissing(entry, { begunAt, oldestListed })) continue;
      pendingJournal.remove([entry.clientRequestId], this.scope);
      const { kind, body } = entry;
      const failure = '服务端没有收到这次请求，没有扣点，可以重新提交。';
      if (kind === 'video')
        this.upsertTask({ ...readTask(kind, body), statusWord: 'failed', step: '提交失败', failure });
      this.report(kind === 'video' ? noMessage : { text: failure, tone: 'warning' });
    }
  }

  private async adopt(kind: TaskKind, entries: readonly DigitalHumanPendingEntry[]): Promise<void> {
    const open = new Set(entries);
    const begunAt = surroundings.now();
    for (let offset = 0; open.size > 0 && offset < SEARCHED_RECORDS; offset += PAGE_SIZE) {
      const tasks = await this.list(kind, PAGE_SIZE, offset);
      for (const entry of open) {
        const task = findTaskByClientRequestId(tasks, entry.clientRequestId);
        if (!task) continue;
        this.upsertTask(mergeTaskRecords(readTask(kind, entry.body), task));
        pendingJournal.remove([entry.clientRequestId], this.scope);
        open.delete(entry);
        this.onAdopted(entry);
        this.report(noMessage);
        announceQuotaChange();
      }
      const isEnd = tasks.length < PAGE_SIZE;
      this.endMissing(open, begunAt, isEnd ? 0 : parseServerTime(tasks.at(-1)?.time ?? ''));
      if (isEnd) break;
    }
  }

  /** Those of all scripts that the page keeps: what isn't known would be paid for again. */
  private async listAll(kind: TaskKind, start = 0): Promise<DigitalHumanTask[]> {
    const tasks: DigitalHumanTask[] = [];
    while (tasks.length < SEARCHED_RECORDS) {
      const page = await this.list(kind, PAGE_SIZE, start + tasks.length);
      tasks.push(...page);
      if (page.length < PAGE_SIZE) break;
    }
    return tasks;
  }

  private async list(kind: TaskKind, limit: number, offset: number): Promise<DigitalHumanTask[]> {
    const reply = await callsOf(this.client)[kind].list(limit, offset);
    if (!isTaskList(reply)) throw new ApiRequestError(200, reply);
    return historyItemsOf(kind, reply);
  }

  private repeat(pauseMs: number, step: () => Promise<unknown>): () => void {
    let stopped = false;
    const run = async () => {
      if (stopped || !isCurrentAccountScope(this.scope)) return;
      await step();
      surroundings.after(pauseMs, run);
    };
    void run();
    return () => {
      stopped = true;
    };
  }

  /** Queries the unfinished tasks that have waited longest. */
  private poll(): Promise<unknown> {
    const { tts, video } = this.getState();
    const lastQuery = ({ id }: DigitalHumanTask) => this.lastQueries.get(id) ?? 0;
    const due = [...tts, ...video]
      .filter((task) => task.id && taskOutcome(task) === 'unfinished')
      .filter(({ id }) => !this.querying.has(id) && !this.backoff.paused(id))
      .sort((a, b) => lastQuery(a) - lastQuery(b));
    return Promise.all(due.slice(0, QUERIES_AT_ONCE - this.querying.size).map((task) => this.query(task)));
  }

  private async query({ kind, id }: DigitalHumanTask): Promise<void> {
    this.backoff.begin(id);
    this.querying.add(id);
    this.lastQueries.set(id, surroundings.now());
    try {
      const reply = await callsOf(this.client)[kind].get(id);
      if (isGatewayReply(reply)) throw new ApiRequestError(503, reply);
      const task = { ...readTask(kind, reply), id };
      this.backoff.finish(id);
      this.upsertTask(task);
      if (taskOutcome(task) !== 'unfinished') this.settle(task);
    } catch (error) {
      this.backoff.finish(id, true);
      const { waiting, failed } = QUERY_TEXTS[kind];
      this.report(
        isTransientError(error) ? { text: waiting, tone: 'working' } : digitalHumanFailure(error, failed),
      );
    }
    this.querying.delete(id);
  }

  private settle(task: DigitalHumanTask): void {
    announceQuotaChange();
    this.report(noMessage);
    if (task.kind === 'video') this.load('video').catch(() => {});
    else if (taskOutcome(task) === 'failed')
      this.report({
        text: '音频生成失败，请查看任务卡片原因后重新生成。',
        tone: 'error',
        isAnnounced: true,
      });
  }
}
