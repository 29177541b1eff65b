import { memo, useState } from 'react';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { GenerationResultsPanel } from '../../tasks/cards/GenerationResultsPanel';
import type { CardFilter } from '../../tasks/cards/useResultCards';
import type { CardCalls } from '../../tasks/cards/useTaskCard';
import { SegmentedControl } from '../../ui/SegmentedControl';

const filters = (['全部', '已完成', '失败'] as const).map((value) => ({ value, label: value }));

interface WhiteResultsProps extends Pick<CardCalls, 'onRestore' | 'onRegenerate'> {
  businessMode: BusinessMode;
}

/** The page's pictures. Memoised, so typing in the form doesn't re-render them. */
export const WhiteResults = memo(function WhiteResults(props: WhiteResultsProps) {
  const [filter, setFilter] = useState<CardFilter>('全部');
  return (
    <GenerationResultsPanel
      {...props}
      page="white"
      appearance="workspace"
      headingTitle="白底图任务"
      beforeHeading={
        <SegmentedControl label="任务筛选" options={filters} value={filter} onChange={setFilter} />
      }
      statusFilter={filter}
      emptyTitle="暂无白底图任务"
      emptyDescription="上传商品图后开始生成。"
    />
  );
});
