import { ChevronDown, CloudDownload, Download, RefreshCw } from 'lucide-react';
import { Button } from '../../ui/Button';
import { Menu, type MenuEntry } from '../../ui/Menu';
import { SectionHeader } from '../../ui/SectionHeader';
import { StatusChip } from '../../ui/StatusChip';
import { type CollectorState, selectedBatch } from '../CollectorState';
import { formatCollectorTime } from '../records/collectorTime';
import type { RemovingProps } from './CollectorProps';
import styles from './LibraryHeader.module.css';

export function LibraryHeader({ collector, state, onRemove }: RemovingProps) {
  const disabled = !collector.isLoggedIn || state.running > 0;
  const isPulling = state.pull === 'running';
  const batch = selectedBatch(state);
  const batchLabel =
    batch &&
    `${formatCollectorTime(batch.capturedAt)} ${batch.rankType || batch.category || batch.clientBatchId}`;
  const entries: MenuEntry[] = [
    {
      label: '重试云端同步',
      disabled: disabled || isPulling || !batch,
      tooltip: batch ? '' : '请先在批次下拉框选择需要重试云端同步的批次',
      onSelect: () => collector.retrySelectedBatchSync(),
    },
    {
      label: '删除当前批次',
      danger: true,
      disabled: disabled || isPulling || !batch,
      tooltip: batch ? '' : '请先在批次下拉框选择要删除的批次',
      onSelect: () =>
        onRemove({
          question: `确定要删除批次「${batchLabel}」吗？`,
          consequence: '这会同时删除云端和本地该批次数据。',
          confirmLabel: '确认删除',
          run: () => collector.deleteSelectedBatch(),
        }),
    },
    'separator',
    {
      label: '清空筛选结果',
      danger: true,
      disabled: disabled || isPulling,
      onSelect: () =>
        onRemove({
          question: '确定要清空当前筛选条件下的爆款商品记录吗？',
          consequence: `列表中共 ${state.total} 条。这会同时删除云端和本地匹配数据。`,
          confirmLabel: '确认清空',
          run: () => collector.clearFiltered(state.total),
        }),
    },
    {
      label: '清空全部',
      danger: true,
      disabled: disabled || isPulling,
      onSelect: () =>
        onRemove({
          question: '确定要清空爆款采集库吗？',
          consequence: '当前账号的云端数据和本机所有账号的采集数据都会删除，无法在软件内恢复。',
          confirmLabel: '确认清空',
          run: () => collector.clearAll(),
        }),
    },
  ];

  return (
    <div className={styles.header}>
      <SectionHeader
        title="爆款库"
        subtitle="在浏览器插件中采集，商品将同步到这里。"
        right={
          <>
            <ConnectionChips state={state} />
            <div className={styles.actions}>
              <Button
                size="small"
                icon={CloudDownload}
                disabled={disabled}
                busy={isPulling}
                busyText="从云端同步"
                onClick={() => collector.pullAndReload()}
              >
                从云端同步
              </Button>
              <Button size="small" icon={RefreshCw} onClick={() => collector.refresh()}>
                刷新
              </Button>
              <Menu
                align="end"
                entries={entries}
                trigger={
                  <Button size="small">
                    更多操作
                    <ChevronDown size={14} aria-hidden />
                  </Button>
                }
              />
              {(['csv', 'json'] as const).map((format) => (
                <Button
                  key={format}
                  size="small"
                  icon={Download}
                  disabled={disabled}
                  onClick={() => collector.exportProducts(format)}
                >
                  {format.toUpperCase()}
                </Button>
              ))}
            </div>
          </>
        }
      />
    </div>
  );
}

const pullChips = {
  due: { label: '云端拉取：待同步', tone: 'warning' },
  running: { label: '云端拉取：同步中', tone: 'working', bare: true },
  done: { label: '云端拉取：已完成', tone: 'success', bare: true },
} as const;

/** Only a state that needs attention has a background. */
function ConnectionChips({ state: { bridge, pull, batches } }: { state: CollectorState }) {
  const pending = batches.filter(({ cloudSyncStatus }) =>
    ['pending', 'failed'].includes(cloudSyncStatus),
  ).length;
  return (
    <div className={styles.chips}>
      {bridge?.running ? (
        <StatusChip label="浏览器插件连接：正常" tone="success" bare />
      ) : (
        <StatusChip label="浏览器插件连接：异常" tone="error" />
      )}
      {bridge?.error && <StatusChip label="插件连接异常，请重启软件后重试" tone="error" />}
      <StatusChip {...pullChips[pull]} />
      {pending > 0 ? (
        <StatusChip label={`云端同步：${pending} 个待处理`} tone="warning" />
      ) : (
        <StatusChip label="云端同步：正常" tone="success" bare />
      )}
    </div>
  );
}
