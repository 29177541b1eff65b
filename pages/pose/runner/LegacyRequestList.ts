import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { isSameJson } from '../../../contracts/values/records';
import { currentAccountScope, isCurrentAccountScope } from '../../base/accountScope';
import { JournalNotSaved } from '../../base/createJournal';
import { isoNow } from '../../base/isoNow';
import { REFUSED_FOR_GOOD } from '../../tasks/generation-v2/PendingImageRequest';
import {
  checkLegacyRecord,
  type LegacyPendingRequest,
  type LegacyRunnerPage,
  legacyJournal,
  RUNNER_SWITCHED,
} from '../../tasks/pose-receipts/legacyJournal';
import type { PoseTerminalReceipt } from '../../tasks/pose-receipts/PoseTerminalReceipt';
import { carriedPoseTasks, overlayPoseTerminalReceipt } from '../../tasks/pose-receipts/poseTerminalReceipts';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import {
  announceTaskChange,
  loadGenerationTasks,
  mirrorPendingRecord,
  storedTask,
} from '../../tasks/records/generationTaskStore';
import { withChanges } from '../../tasks/records/recordMessage';
import { MAX_TASKS } from '../../tasks/records/taskRetention';

/** `details` are merged into the stored ones. */
export type RecordChanges = Partial<
  Omit<LegacyPendingRequest, 'id' | 'regenerateRequest' | 'generationBatchId'>
>;

/** The journal of one account, business mode and page, and its copies in the task list. */
export class LegacyRequestList {
  readonly businessMode: BusinessMode;
  readonly page: LegacyRunnerPage;
  readonly scope = currentAccountScope();
  isOpen = false;
  private readonly journal: ReturnType<typeof legacyJournal>;
  private hasStorageFailed = false;

  constructor(businessMode: BusinessMode, page: LegacyRunnerPage) {
    this.businessMode = businessMode;
    this.page = page;
    this.journal = legacyJournal(businessMode, page);
  }

  get isPose(): boolean {
    return this.page === 'pose_generation';
  }

  get isCurrent(): boolean {
    return this.isOpen && isCurrentAccountScope(this.scope);
  }

  assertCurrent = (): void => {
    if (!this.isCurrent) throw new UserRefusal(RUNNER_SWITCHED);
  };

  /** Stops a batch between two sends once a write has failed. */
  assertStorageSound = (): void => {
    this.assertCurrent();
    if (this.hasStorageFailed) throw new UserRefusal('原请求存储异常，已停止后续提交');
  };

  /** Before a new batch. Without open requests nothing else would write again, so this tries. */
  assertWritable(): void {
    const records = this.read();
    try {
      if (this.hasStorageFailed) this.write(records);
    } catch (cause) {
      throw new UserRefusal('本地任务记录无法保存，已停止后续提交；请检查磁盘空间', { cause });
    }
  }

  checked = (task: GenerationTask): LegacyPendingRequest => {
    checkLegacyRecord(task, this.businessMode, this.scope, this.page);
    return task;
  };

  read(ids?: readonly string[]): LegacyPendingRequest[] {
    this.assertCurrent();
    return this.journal.read(this.scope).filter(({ id }) => !ids || ids.includes(id));
  }

  find(id: string): LegacyPendingRequest | undefined {
    return this.read([id])[0];
  }

  /** The pose records that have left the journal and live in their terminal receipts. */
  carried(isWanted?: (receipt: PoseTerminalReceipt) => boolean): LegacyPendingRequest[] {
    const open = new Set(this.read().map(({ id }) => id));
    const { accountScope } = this.scope;
    const tasks = this.isPose ? carriedPoseTasks(accountScope, this.businessMode, isWanted) : [];
    return tasks.filter(({ id }) => !open.has(id)) as LegacyPendingRequest[];
  }

  findAnywhere(id: string): LegacyPendingRequest | undefined {
    return this.find(id) ?? this.carried().find((task) => task.id === id);
  }

  write(records: readonly LegacyPendingRequest[]): LegacyPendingRequest[] {
    this.assertCurrent();
    try {
      const stored = this.journal.write(records, this.scope);
      this.hasStorageFailed = false;
      return stored;
    } catch (error) {
      if (error instanceof JournalNotSaved) this.hasStorageFailed = true;
      throw error;
    }
  }

  /** Never brings back a record that has left. A poll that changes nothing writes nothing. */
  update(id: string, changes: RecordChanges): LegacyPendingRequest {
    const records = this.read();
    const stored = records.find((record) => record.id === id);
    if (!stored) throw new UserRefusal('原换装请求已变化');
    const changed = {
      ...withChanges<LegacyPendingRequest>(stored, changes),
      details: { ...stored.details, ...changes.details },
    };
    const sentBody = stored.details.outfitLegacySerializedBody;
    const isSameRequest =
      (!stored.taskId || stored.taskId === changed.taskId) &&
      (!sentBody || sentBody === changed.details.outfitLegacySerializedBody);
    if (!isSameRequest) throw new UserRefusal('不能更改已保留的原换装请求');
    if (isSameJson(changed, stored)) return stored;
    const next = { ...changed, updatedAt: isoNow() };
    this.write(records.map((record) => (record === stored ? next : record)));
    this.mirror(next);
    return next;
  }

  /** For the next lookup, by which the page may have closed and the account signed out. */
  noteRefusal(id: string): void {
    this.journal.endRefused(id, this.scope, (record) => ({
      ...record,
      details: { ...record.details, [REFUSED_FOR_GOOD]: 'yes' },
    }));
  }

  remove(ids: readonly string[]): void {
    this.write(this.read().filter(({ id }) => !ids.includes(id)));
  }

  /** Pose records live in the journal and in receipts, so they never push other pages' records out of a full list. */
  mirror = (task: GenerationTask): boolean => {
    this.assertCurrent();
    if (this.isPose && !storedTask(task.id) && loadGenerationTasks().length >= MAX_TASKS) {
      announceTaskChange();
      return false;
    }
    const shown = overlayPoseTerminalReceipt(task);
    // The sent body doubles the size of a record, and only the journal needs it.
    const { outfitLegacySerializedBody: _, ...details } = shown.details ?? {};
    return mirrorPendingRecord({ ...shown, details });
  };

  /** Removes an ended outfit request, but only once the task list holds its outcome. */
  release(outcome: GenerationTask): void {
    if (!this.mirror(outcome) || storedTask(outcome.id)?.status !== outcome.status) {
      throw new UserRefusal('换装结果尚未完整写入历史，原结果已保留');
    }
    this.remove([outcome.id]);
  }
}
