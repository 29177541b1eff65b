import { Search } from 'lucide-react';
import { Button } from '../../ui/Button';
import { classNames } from '../../ui/classNames';
import field from '../../ui/Field.module.css';
import { LabeledInputField } from '../../ui/LabeledInputField';
import { LabeledSelectField } from '../../ui/LabeledSelectField';
import { selectedBatch } from '../CollectorState';
import { formatCollectorTime } from '../records/collectorTime';
import { CategoryFilter } from './CategoryFilter';
import type { CollectorProps } from './CollectorProps';
import styles from './FilterBar.module.css';

const timeRanges = [
  { value: 'today', label: '今天' },
  { value: 'yesterday', label: '昨天' },
  { value: '7d', label: '近 7 天' },
  { value: '30d', label: '近 30 天' },
  { value: 'custom', label: '自定义' },
];
const firstOnListChoices = [
  { value: '', label: '首次不限' },
  { value: 'true', label: '首次上榜' },
  { value: 'false', label: '非首次' },
];

export function FilterBar({ collector, state }: CollectorProps) {
  const { filter, facets, batches } = state;
  const bind = (name: Exclude<keyof typeof filter, 'categories'>) => ({
    value: filter[name],
    onChange: (value: string) => collector.changeFilter({ [name]: value }),
  });
  // A choice that the lists no longer offer still filters, so it stays visible and can be undone.
  const rankTypes = [...new Set(['', ...facets.rankTypes, filter.rankType])];
  const unlistedBatch =
    filter.batchId && !selectedBatch(state) ? [{ value: filter.batchId, label: '已选批次' }] : [];
  const batchChoices = batches.map(({ id, capturedAt, rankType, cloudSyncStatus }) => ({
    value: id,
    label: `${formatCollectorTime(capturedAt)} ${rankType} ${cloudSyncStatus === 'success' ? '已同步' : '待同步'}`,
  }));

  return (
    <form
      className={styles.bar}
      aria-label="筛选爆款商品"
      onSubmit={(event) => {
        event.preventDefault();
        void collector.loadCollector(1);
      }}
    >
      <LabeledSelectField label="时间范围" options={timeRanges} {...bind('timeRange')} />
      <LabeledSelectField label="首次上榜" options={firstOnListChoices} {...bind('firstOnList')} />
      <LabeledSelectField
        label="榜单"
        options={rankTypes.map((value) => ({ value, label: value || '全部榜单' }))}
        {...bind('rankType')}
      />
      <CategoryFilter
        choices={[...new Set([...facets.categories, ...filter.categories])]}
        selected={filter.categories}
        onChange={(categories) => collector.changeFilter({ categories })}
      />
      <LabeledSelectField
        label="批次"
        options={[{ value: '', label: '全部批次' }, ...batchChoices, ...unlistedBatch]}
        {...bind('batchId')}
      />
      <KeywordField label="商品关键词" withIcon {...bind('keyword')} />
      <KeywordField label="店铺关键词" {...bind('shopKeyword')} />
      <Button type="submit" look="strong" className={styles.submit} busy={state.running > 0}>
        查询
      </Button>
      {filter.timeRange === 'custom' && (
        <div className={styles.dates}>
          <LabeledInputField label="开始日期" type="date" {...bind('startDate')} />
          <LabeledInputField label="结束日期" type="date" {...bind('endDate')} />
        </div>
      )}
    </form>
  );
}

interface KeywordFieldProps {
  label: string;
  withIcon?: boolean;
  value: string;
  onChange: (value: string) => void;
}

function KeywordField({ label, withIcon = false, value, onChange }: KeywordFieldProps) {
  return (
    <div className={classNames(field.field, styles.keyword)}>
      {withIcon && <Search aria-hidden />}
      <input
        className={field.control}
        aria-label={label}
        placeholder={label}
        autoComplete="off"
        value={value}
        onChange={(event) => onChange(event.currentTarget.value)}
      />
    </div>
  );
}
