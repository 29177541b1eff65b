import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { type AccountScope, isCurrentAccountScope } from '../../base/accountScope';
import { isoNow } from '../../base/isoNow';
import type { GenerationTask } from '../records/GenerationTask';
import { mirrorPendingRecord, writeTogether } from '../records/generationTaskStore';
import { withChanges } from '../records/recordMessage';
import type { TaskStatus } from '../records/requestStage';
import {
  mergePendingImageRequests,
  notePendingImageRefusal,
  type RemovalReason,
  readPendingImageRequests,
  removePendingImageRequests,
} from './imageJournal';
import type { ImageWorkflow } from './imageWorkflows';
import { isSent, type PendingImageRequest } from './PendingImageRequest';

/**
 * The journal of one page and account, read from storage on every access. Writes are mirrored to the account's
 * task list, and so to the cards. Every operation stops once the page has closed or the account has changed.
 */
export class ImageRequestList {
  readonly businessMode: BusinessMode;
  readonly workflow: ImageWorkflow;
  readonly scope: AccountScope;
  private readonly isOpen: () => boolean;
  private readonly onChange: (entries: PendingImageRequest[]) => void;

  constructor(place: {
    businessMode: BusinessMode;
    workflow: ImageWorkflow;
    scope: AccountScope;
    /** Whether the page that works on these requests is still there. */
    isOpen: () => boolean;
    /** Gets the whole list after every change. */
    onChange?(entries: PendingImageRequest[]): void;
  }) {
    this.businessMode = place.businessMode;
    this.workflow = place.workflow;
    this.scope = place.scope;
    this.isOpen = place.isOpen;
    this.onChange = place.onChange ?? (() => {});
  }

  get isCurrent(): boolean {
    return this.isOpen() && isCurrentAccountScope(this.scope);
  }

  assertCurrent(): void {
    if (!this.isOpen()) throw new UserRefusal('页面已切换，原请求仍保留；返回原工作区后会继续查询');
    if (!this.isCurrent) throw new UserRefusal('账号已切换，原操作已停止；登录原账号后会继续查询');
  }

  read(): PendingImageRequest[] {
    this.assertCurrent();
    return readPendingImageRequests(this.businessMode, this.scope, this.workflow);
  }

  find(id: string): PendingImageRequest | undefined {
    return this.read().find((entry) => entry.id === id);
  }

  get(id: string): PendingImageRequest {
    const entry = this.find(id);
    if (!entry) throw new UserRefusal('原请求记录缺失，不能新建请求替代');
    return entry;
  }

  /** Adds entries or replaces those of the same id, and gives them back as they are stored. */
  write(entries: readonly PendingImageRequest[]): PendingImageRequest[] {
    this.assertCurrent();
    const stored = mergePendingImageRequests(this.businessMode, entries, this.scope, this.workflow);
    const written = entries.flatMap(({ id }) => stored.find((entry) => entry.id === id) ?? []);
    const mirror = () => written.forEach(mirrorPendingRecord);
    if (written.length > 1) writeTogether(mirror);
    else mirror();
    this.onChange(stored);
    return written;
  }

  /** Never re-creates a removed entry: a late reply would restart a settled request. */
  update(id: string, changes: Partial<PendingImageRequest>): PendingImageRequest {
    const earlier = this.get(id);
    const next = { ...withChanges(earlier, changes), updatedAt: isoNow() };
    try {
      return this.write([next])[0] ?? next;
    } catch (cause) {
      if (!isSent(earlier)) throw cause;
      throw new UserRefusal('任务进度暂时无法保存，系统会继续查询原任务；请检查本地存储，不要重新生成', {
        cause,
        reason: 'storage',
      });
    }
  }

  /** Also once the page has closed or the account has signed out. */
  noteRefusal(id: string, refusal: GenerationTask['details']): void {
    notePendingImageRefusal(this.businessMode, id, refusal, this.scope, this.workflow);
  }

  remove(ids: readonly string[], reason: RemovalReason): void {
    this.assertCurrent();
    this.onChange(removePendingImageRequests(this.businessMode, ids, reason, this.scope, this.workflow));
  }

  /** Removes requests that cost nothing, after writing the reason to their cards. */
  drop(
    entries: readonly GenerationTask[],
    status: TaskStatus,
    message: string,
    reason: RemovalReason = 'cancel-unconfirmed',
  ): void {
    const isTold = entries.every((entry) => mirrorPendingRecord({ ...entry, status, message }));
    if (!isTold) throw new UserRefusal('本地存储空间不足，原请求仍保留；没有扣点');
    this.remove(
      entries.map(({ id }) => id),
      reason,
    );
  }
}
