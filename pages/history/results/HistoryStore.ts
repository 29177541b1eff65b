import { createStore } from 'zustand/vanilla';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { isSameJson, type PlainRecord } from '../../../contracts/values/records';
import { nowText, parseServerTime } from '../../../contracts/values/stamps';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { historyItemsFromPayload } from '../../api/taskReply';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { surroundings } from '../../base/surroundings';
import { withMinimumDuration } from '../../base/withMinimumDuration';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { loadGenerationTasks } from '../../tasks/records/generationTaskStore';
import { isAt } from '../../tasks/records/requestStage';
import { isOpenReplay } from '../../tasks/replay/canReplayTask';
import { replayTask } from '../../tasks/replay/replayTask';
import { type Message, noMessage } from '../../ui/Tone';
import { takeUpFoundRequests } from '../foundRequests';
import { recordDate } from '../joinRecords';
import type { ResaveContext } from '../resave/ResaveContext';
import { resaveRequest } from '../resave/resaveRequest';
import { advanceOpenTasks } from './advanceOpenTasks';
import { type HistoryEntry, type ServerEntry, serverEntry } from './HistoryEntry';
import { isRecordOfMode } from './historyRows';
import { withPage } from './withPage';

const REFRESH_EVERY_MS = 15_000;

const PAGE_SIZE = 50;

interface HistoryState {
  serverEntries: readonly ServerEntry[];
  /** Where the service's next page begins; 0 when there is none. */
  nextOffset: number;
  /** How far back the service's records were read, in milliseconds; 0 when there are no more, or none can be had. */
  readSince: number;
  refreshNotice: Message;
  /** Of the last save or redo. A refresh doesn't replace it. */
  notice: Message;
  savingKeys: readonly string[];
  redoKey: string;
  dismissedKeys: readonly string[];
}

/** The history page of one account and business mode. It never deletes a record or a file. */
export class HistoryStore {
  private readonly store = createStore<HistoryState>(() => ({
    serverEntries: [],
    nextOffset: 0,
    readSince: 0,
    refreshNotice: noMessage,
    notice: noMessage,
    savingKeys: [],
    redoKey: '',
    dismissedKeys: [],
  }));
  private readonly context: ResaveContext & { api: ApiClient };
  private isStarted = false;
  /** The offsets that are being read. */
  private readonly reading = new Set<number>();
  private isAdvancing = false;
  /** Those of the service that were read so far, the newest first. */
  private records: readonly PlainRecord[] = [];
  private cancelTimer = () => {};

  constructor(api: ApiClient, session: AccountSession, businessMode: BusinessMode) {
    const isCurrent = makeScopeGuard(undefined, () => this.isStarted);
    this.context = { api, session, businessMode, isCurrent, byUser: true };
  }

  getState = this.store.getState;
  subscribe = this.store.subscribe;

  start(): void {
    this.isStarted = true;
    void this.refreshHistory();
    this.cancelTimer = surroundings.after(REFRESH_EVERY_MS, () => this.start());
  }

  stop(): void {
    this.isStarted = false;
    this.cancelTimer();
  }

  refreshHistory = async (): Promise<void> => {
    void this.advance();
    await this.read(0);
    // The new request, whose reply was lost, has ended.
    if (this.getState().notice.reason === 'unconfirmed' && !loadGenerationTasks().some(isOpenReplay))
      this.change({ notice: noMessage });
  };

  loadMore = (): Promise<void> => this.read(this.getState().nextOffset);

  /** Open tasks take a call each, so the list doesn't wait for them. */
  private async advance(): Promise<void> {
    if (this.isAdvancing || !this.context.isCurrent() || !this.context.session.access_token) return;
    this.isAdvancing = true;
    await advanceOpenTasks({ ...this.context, byUser: false }).finally(() => {
      this.isAdvancing = false;
    });
  }

  private async read(offset: number): Promise<void> {
    if (this.reading.has(offset) || !this.context.isCurrent()) return;
    this.reading.add(offset);
    try {
      if (this.context.session.access_token) await this.readPage(offset);
      this.change({ refreshNotice: { text: `已刷新：${nowText()}`, tone: 'neutral' } });
    } catch (error) {
      const text = `云端历史记录暂未取得：${failureMessage(error).text}`;
      // Once the user has reached the end, the older tasks of this computer are shown without the records between them.
      const readSince = offset > 0 ? 0 : this.getState().readSince;
      this.change({ refreshNotice: { text, tone: 'warning' }, readSince });
    } finally {
      this.reading.delete(offset);
    }
  }

  resaveEntry = async (entry: HistoryEntry): Promise<void> => {
    const { savingKeys } = this.getState();
    if (savingKeys.includes(entry.key)) return;
    this.change({
      savingKeys: [...savingKeys, entry.key],
      notice: { text: '正在重新保存历史结果...', tone: 'working' },
    });
    const saving = resaveRequest(this.context, entry).then(
      ({ text, tone }): Message => ({ text: `${text}：${nowText()}`, tone }),
      failureMessage,
    );
    const notice = await saving;
    // Several cards can be saved at once: a failure stays until the next press.
    if (this.getState().notice.tone !== 'error') this.change({ notice });
    // Each press saves a copy, and a double click is one press.
    await withMinimumDuration(saving);
    this.change({ savingKeys: this.getState().savingKeys.filter((key) => key !== entry.key) });
  };

  redoSingleImage = async ({ key, task }: HistoryEntry): Promise<void> => {
    if (!task || this.getState().redoKey) return;
    this.change({
      redoKey: key,
      notice: { text: '正在按原请求重新生成 1 张，原结果已保留', tone: 'working' },
    });
    const notice = await this.redo(task).catch(failureMessage);
    this.change({ redoKey: '', notice });
  };

  dismiss = ({ key }: HistoryEntry): void =>
    this.change({ dismissedKeys: [...this.getState().dismissedKeys, key] });

  restoreDismissed = (): void => this.change({ dismissedKeys: [] });

  private change(changes: Partial<HistoryState>): void {
    if (this.context.isCurrent()) this.store.setState(changes);
  }

  private async readPage(offset: number): Promise<void> {
    const { api, businessMode, session } = this.context;
    const page = historyItemsFromPayload(await api.fetchAccountHistory(PAGE_SIZE, offset));
    takeUpFoundRequests(page);
    // What an outage has brought into view stays there.
    const most = this.records.length > 0 ? this.getState().readSince : Infinity;
    this.records = withPage(this.records, page, offset);
    const operator = session.actor_user_name || '当前账号';
    const shown = this.getState().serverEntries;
    const ofRecord = new Map(shown.map((entry) => [entry.record, entry]));
    const ofKey = new Map(shown.map((entry) => [entry.key, entry]));
    const keys = new Set<string>();
    const serverEntries = this.records
      .filter((record) => isRecordOfMode(record, businessMode))
      .map((record, position) => {
        const entry = ofRecord.get(record) ?? serverEntry(record, position, businessMode, operator);
        // Records may share a task id.
        const key = keys.has(entry.key) ? `${entry.key}-${position}` : entry.key;
        keys.add(key);
        // An unchanged record keeps its entry, so that its card is not rendered again.
        const earlier = ofKey.get(key);
        const isSame = earlier && (earlier === entry || isSameJson(earlier.record, record));
        return isSame ? earlier : { ...entry, key };
      });
    const { length: count } = this.records;
    // The first page is read again and again. It tells of an end only while it is the whole list.
    const isEndKnown = offset > 0 || count === page.length;
    const hasMore = isEndKnown ? page.length === PAGE_SIZE : this.getState().nextOffset > 0;
    const oldest = this.records.at(-1);
    const readSince = hasMore && oldest ? Math.min(most, parseServerTime(recordDate(oldest))) : 0;
    this.change({ serverEntries, nextOffset: hasMore ? count : 0, readSince });
  }

  /** `replayTask` also resolves after a failed generation or save: only the new record knows. */
  private async redo(source: GenerationTask): Promise<Message> {
    const earlier = new Set(loadGenerationTasks().map(({ id }) => id));
    const { api, session } = this.context;
    const withNewPose = async (task: GenerationTask) =>
      (await import('../../pose/generation/pickReplacementPose')).pickReplacementPose(task, api);
    await replayTask(source, api, session, source.page === 'pose_generation' ? withNewPose : undefined);
    const replay = loadGenerationTasks().find(
      ({ id, details }) => details?.replaySourceTaskId === source.id && !earlier.has(id),
    );
    return replay && isAt(replay, 'saved')
      ? { text: '单张重做已完成，原结果已保留', tone: 'success' }
      : { text: `单张重做未完成：${replay?.message || '请查看任务记录'}`, tone: 'error' };
  }
}
