import { surroundings } from '../../base/surroundings';
import { openMannequinJournal } from '../mannequin/mannequinJournal';
import { poseSavedMarkerKey } from './results/createPoseAutoSaver';
import { poseEntryStage } from './submit/poseEntryStage';
import { openPosePendingJournal, type PosePendingEntry } from './submit/posePendingJournal';

/** Whether an earlier session has left pose changes, or conversions of own poses, that must be followed. */
export function hasOpenPoseChanges(accountScope: string): boolean {
  const { storage } = surroundings;
  const isOpen = (entry: PosePendingEntry) => {
    const isSaved = storage.getItem(poseSavedMarkerKey(accountScope, entry.mainTaskId ?? '')) === '1';
    return ['unanswered', 'running'].includes(poseEntryStage(entry, { isSaved }));
  };
  return (
    openPosePendingJournal(accountScope).readAll().some(isOpen) ||
    openMannequinJournal(accountScope).readAll().length > 0
  );
}
