import { useMemo, useReducer, useState } from 'react';
import { shallow } from 'zustand/vanilla/shallow';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { PageKey } from '../../../contracts/values/pages';
import { type AccountScope, currentAccountScope, taskAccountScope } from '../../base/accountScope';
import { poseGenerationTasks, sortPoseGenerationTasks } from '../pose-receipts/poseGenerationTasks';
import { byAge } from '../records/byAge';
import { type GenerationTask, isSplitSummary } from '../records/GenerationTask';
import { isOfPage } from '../records/generationTaskStore';
import { isAt } from '../records/requestStage';
import { useTasks } from '../records/useTasks';
import { dismissedTaskIds, dismissTaskCard } from './dismissedTaskCards';

export type CardFilter = '全部' | '已完成' | '失败';

const passes = (task: GenerationTask, filter: CardFilter): boolean =>
  filter === '全部' || (filter === '已完成' ? isAt(task, 'saved') : isAt(task, 'failed', 'unsaved'));

interface CardChoice {
  page: PageKey;
  businessMode: BusinessMode;
  /** 0 for all. */
  limit: number;
  filter: CardFilter;
  hidesSummaries: boolean;
}

/** A page's tasks that currently have a card, newest first, with actions to close and restore cards. */
export function useResultCards({ page, businessMode, limit, filter, hidesSummaries }: CardChoice) {
  const isPose = page === 'pose_generation';
  const { tasks, conflicts } = useTasks(
    (all) => {
      const own = all.filter(isOfPage(page, businessMode));
      return isPose ? poseGenerationTasks(own, businessMode) : { tasks: own, conflicts: 0 };
    },
    (a, b) => a.conflicts === b.conflicts && shallow(a.tasks, b.tasks),
  );
  const [closings, countClosing] = useReducer((count: number) => count + 1, 0);
  const scope = currentAccountScope();
  // Only for the account that asked for them.
  const [closedShownFor, showClosedFor] = useState<AccountScope | null>(null);
  const isClosedShown = closedShownFor === scope;

  // biome-ignore lint/correctness/useExhaustiveDependencies: closing a card changes the stored list
  const closedIds = useMemo(() => dismissedTaskIds(scope), [scope, tasks, closings]);
  const open = tasks.filter(
    (task) =>
      (isClosedShown || !closedIds.has(task.id)) &&
      passes(task, filter) &&
      !(hidesSummaries && isSplitSummary(task)),
  );
  const most = isClosedShown || limit <= 0 ? Infinity : limit;
  return {
    /** All tasks of the page, shown or not. */
    tasks,
    conflicts,
    // By age, so that a large batch doesn't exchange its cards at every step.
    shown: (isPose ? sortPoseGenerationTasks(open) : open.sort(byAge)).slice(0, most),
    closedCount: tasks.filter(({ id }) => closedIds.has(id)).length,
    isClosedShown,
    toggleClosed: () => showClosedFor(isClosedShown ? null : scope),
    close(task: GenerationTask) {
      if (taskAccountScope(task) !== scope.accountScope || !dismissTaskCard(task.id, scope)) return;
      showClosedFor(null);
      countClosing();
    },
  };
}
