import { memo } from 'react';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { cardState } from '../../tasks/cards/cardState';
import { GenerationResultsPanel } from '../../tasks/cards/GenerationResultsPanel';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { StatusChip } from '../../ui/StatusChip';

interface ImageResultsProps {
  businessMode: BusinessMode;
  selected: GenerationTask | undefined;
  onRestore: (task: GenerationTask, images: string[]) => void;
  onRegenerate: (task: GenerationTask) => Promise<void>;
}

/** The page's pictures. Memoised, so typing in the form doesn't re-render them. */
export const ImageResults = memo(function ImageResults({ selected, ...panel }: ImageResultsProps) {
  const { word, tone } = selected ? cardState(selected) : ({ word: '等待提交', tone: 'neutral' } as const);
  return (
    <GenerationResultsPanel
      {...panel}
      page="multi_image"
      appearance="workspace"
      selectedTaskId={selected?.id}
      emptyTitle="暂无图片生成任务"
      emptyDescription="填写描述后生成，结果会显示在这里。"
      beforeHeading={<StatusChip label={word} tone={tone} />}
    />
  );
});
