import { type ReportedOrder, reportOrders } from '../../../base/reportOrders';
import { poseResultsOf } from '../results/poseSnapshots';
import { poseCardView } from '../wall/poseCardView';
import type { PoseContext } from './createPoseContext';
import type { PoseState, PoseTaskCard } from './PoseState';
import { cardOfEntry, hasCard } from './poseTaskCards';

function reportedPose({ tasks, saves, savedTasks, busy }: PoseState, card: PoseTaskCard): ReportedOrder {
  const { clientRequestId: id, mainTaskId = '', status, error } = card;
  const task = tasks[mainTaskId];
  const saved = saves[mainTaskId]?.message;
  const isSaved = savedTasks[mainTaskId] !== undefined;
  const { tone, badge } = poseCardView(card, task, isSaved);
  const stepOf = (): ReportedOrder['step'] => {
    if (tone === 'success') return isSaved || saved?.text ? 'ended' : 'finishing';
    if (tone !== 'working' || (status === 'queued' && !busy)) return 'ended';
    if (mainTaskId) return 'running';
    return status === 'submitting' || status === 'submit_unknown' ? 'unanswered' : 'preparing';
  };
  const failure = saved?.tone === 'error' ? saved.text : [badge, error].filter(Boolean).join('，');
  const hasPictures = tone === 'success' && saved?.tone !== 'error';
  return {
    id,
    label: '模特换姿',
    step: stepOf(),
    outcome: () => (hasPictures ? { made: (task && poseResultsOf(task).length) || 1 } : { failure }),
  };
}

/** Announces how the page's requests go on. Returns the function that ends it. */
export const reportPoses = ({ store, get }: PoseContext): (() => void) =>
  reportOrders({
    subscribe: store.subscribe,
    read() {
      const { cards, journal } = get();
      const singles = journal.filter((entry) => !hasCard(entry)).map(cardOfEntry);
      return [...cards, ...singles].map((card) => reportedPose(get(), card));
    },
  });
