import { withoutFullStop } from '../../contracts/errors/failureMessage';
import { safeUserMessage } from '../../contracts/errors/safeUserMessage';
import { recordText } from '../../contracts/values/fieldText';
import { asPlainObject } from '../../contracts/values/records';
import type { Message } from '../ui/Tone';
import { COLLECTOR_MAX_SORTED_ROWS } from './readLibrary';
import type { HotProductBatch } from './records/HotProductBatch';

export const PULL_FAILED = '云端数据同步到本地失败';
export const PULLING = '正在从云端同步爆款数据到本地';

export const success = (text: string): Message => ({ text, tone: 'success' });

export const countIn = (reply: unknown, ...names: string[]): number => Number(recordText(reply, names)) || 0;

/** `none`: when there was nothing. */
export function pullResultText(reply: unknown, none: string): Message {
  const { ok, message } = asPlainObject(reply);
  if (ok === false) return { text: safeUserMessage(message, PULL_FAILED), tone: 'error' };
  const counts = ['local_inserted_count', 'local_duplicate_count', 'local_skipped_count', 'batch_count'].map(
    (name) => countIn(reply, name),
  );
  const [inserted, duplicates, skipped] = counts;
  const text = counts.some(Boolean)
    ? `从云端同步完成：新增 ${inserted} 条，重复 ${duplicates} 条，跳过 ${skipped} 条`
    : none;
  return { text, tone: 'neutral' };
}

export function retryResultText(reply: unknown): Message {
  if (recordText(reply, ['cloud_sync_status', 'status']) === 'success') return success('云端同步成功');
  return {
    text: safeUserMessage(recordText(reply, ['message', 'cloud_message']), '云端同步未完成，本地数据已保留'),
    tone: 'error',
  };
}

export function cloudDeleteSummary(reply: unknown): string {
  const products = countIn(reply, 'deleted_products', 'deletedProducts');
  const batches = countIn(reply, 'deleted_batches', 'deletedBatches');
  return products || batches ? `已删除云端 ${batches} 个批次、${products} 条商品` : '云端没有匹配数据';
}

/** The status after a load. The outcome of the pull or action before it comes first and gives the tone. */
export function loadedText(total: number, outcome?: Message): Message {
  let text =
    total > COLLECTOR_MAX_SORTED_ROWS
      ? `本地爆款库已读取，已按当前筛选前 ${COLLECTOR_MAX_SORTED_ROWS} 条排序`
      : '本地爆款库已读取';
  if (total === 0)
    text = outcome ? '暂无本地爆款商品数据' : '暂无数据，请使用 Chrome 插件采集并同步到本机软件';
  return outcome
    ? { text: `${withoutFullStop(outcome.text)}；${text}`, tone: outcome.tone }
    : { text, tone: 'neutral' };
}

const syncStates: Record<string, string> = { success: '成功', failed: '失败' };

export function batchSyncText({ cloudSyncStatus, cloudMessage }: HotProductBatch): string {
  const detail = cloudMessage && `，${safeUserMessage(cloudMessage, '同步详情暂不可用')}`;
  return `当前批次云端同步：${syncStates[cloudSyncStatus] ?? '待同步'}${detail}`;
}
