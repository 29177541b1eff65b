import { isSameJson } from '../../../contracts/values/records';
import { surroundings } from '../../base/surroundings';
import { neverSentTexts } from '../../tasks/legacy/needsLegacyRecovery';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import {
  patchGenerationTask,
  storedTask,
  TASK_STORE_CHANGE_EVENT,
} from '../../tasks/records/generationTaskStore';
import { asRecorded } from '../../tasks/records/recordMessage';
import { isAt } from '../../tasks/records/requestStage';
import { isOpenReplay } from '../../tasks/replay/canReplayTask';
import type { Message } from '../../ui/Tone';
import type { SetDesigner } from '../state/SetDesigner';
import { noCurrentSet } from '../state/SetDesignerState';
import { productPhotoOf } from '../state/setDraft';
import { readSetPreview } from './setPreview';
import {
  childrenOf,
  designerTaskRecords,
  hasEnded,
  isWholeSetV2,
  parentIdOf,
  removeTaskRecord,
  setIdOf,
  setMembers,
} from './setRecords';
import { setRecordView } from './setRecordView';
import { refreshSetParentSummary } from './summariseSet';

const TRY_AGAIN_MS = 5_000;

/** Only what changed in the records is shown anew: a later message about the form or a redo stays. */
function showCurrentSet(designer: SetDesigner): void {
  const { records, currentSetId, lastView, mode, statusReason: reason } = designer.state;
  const record = records.find(({ id }) => id === currentSetId);
  const view = record && setRecordView(record, records, mode);
  // The reply to a redo was lost, and the redo has ended since.
  const isRedoOver = reason === 'unconfirmed' && !records.some(isOpenReplay);
  if (!view || (isSameJson(view, lastView) && !isRedoOver)) return;
  const { results, spec, phase, statusLine, statusReason } = view;
  const hasNews = isRedoOver || phase !== lastView?.phase || statusLine !== lastView.statusLine;
  designer.set({ lastView: view, results, spec, ...(hasNews && { phase, statusLine, statusReason }) });
}

export function showSet(designer: SetDesigner, id: string): void {
  designer.set({ currentSetId: id, lastView: null });
  showCurrentSet(designer);
}

export function showOrderedSet(designer: SetDesigner, id: string): void {
  designer.set({ lastOrder: { setId: id, photo: productPhotoOf(designer.state) } });
  showSet(designer, id);
}

/** Shows an entry of the history. The child of a stored redo is shown within its set. */
export function restoreSetRecord(designer: SetDesigner, record: GenerationTask): void {
  if (!designer.isSignedIn || String(record.ownerKey) !== designer.ownerKey) return;
  const parent = designer.state.records.find(({ id }) => id === parentIdOf(record));
  showSet(designer, parent && readSetPreview(parent) ? parent.id : record.id);
}

/** Takes an entry off the history. The images of a set keep their records, so the form knows that they are made. */
export function removeSetRecord(designer: SetDesigner, id: string): void {
  const { records, currentSetId } = designer.state;
  const record = records.find((entry) => entry.id === id);
  const setId = record && setIdOf(record, records);
  const isRemoved = setId ? patchGenerationTask(id, { generationBatchId: setId }) : removeTaskRecord(id);
  if (isRemoved && currentSetId === id) designer.set({ ...noCurrentSet, phase: 'idle', statusLine: '' });
}

/** After a restart: the newest set that is still being made, if the one that was shown is gone, or none was. */
export function showUnfinishedSet(designer: SetDesigner): void {
  const { records, businessMode, currentSetId, pending } = designer.state;
  const set = records.find(
    (record) =>
      record.businessMode === businessMode &&
      childrenOf(record.id, records).some((child) => !hasEnded(child)),
  );
  const isShown = records.some(({ id }) => id === currentSetId);
  if (set && !isShown && !pending) showSet(designer, set.id);
}

/** A generation-v2 parent is stored before its children. One that stayed alone has sent nothing. */
export function endChildlessParents(designer: SetDesigner, message?: Message): void {
  const records = designerTaskRecords(designer.ownerKey);
  const isChildless = (record: GenerationTask) =>
    record.businessMode === designer.businessMode &&
    isAt(record, 'preparing') &&
    !record.regenerateRequest &&
    childrenOf(record.id, records).length === 0;
  const end = (ids: readonly string[]) => {
    if (!designer.isSignedIn) return;
    const texts = { ...neverSentTexts, ...(message && asRecorded(message)) };
    const left = ids.filter((id) => storedTask(id) && !patchGenerationTask(id, texts));
    // Storage is full.
    if (left.length > 0) surroundings.after(TRY_AGAIN_MS, () => end(left));
  };
  end(records.filter(isChildless).map(({ id }) => id));
}

/** Keeps every parent and the screen up with the stored children, whoever changes them. Returns its stop. */
export function followSetRecords(designer: SetDesigner): () => void {
  let isRefreshing = false;
  let callOff = () => {};
  const refresh = () => {
    if (isRefreshing || !designer.isSignedIn) return;
    isRefreshing = true;
    callOff();
    try {
      const stored = designerTaskRecords(designer.ownerKey);
      const isCurrent = (parent: GenerationTask) => {
        const members = setMembers(parent.id, stored);
        return members.length === 0 || refreshSetParentSummary(parent, members);
      };
      // While storage is full, the parents wait for room.
      if (stored.filter((parent) => !isCurrent(parent)).length > 0)
        callOff = surroundings.after(TRY_AGAIN_MS, refresh);
    } finally {
      isRefreshing = false;
    }
    const records = designerTaskRecords(designer.ownerKey);
    const before = designer.state.records;
    if (records.length === before.length && records.every((record, place) => record === before[place]))
      return;
    designer.set({ records });
    showCurrentSet(designer);
  };
  const showWholeSetV2Request = () => {
    const request = designer.wholeSet.getState().pending.find(isWholeSetV2);
    const { currentSetId, pending } = designer.state;
    if (request && !currentSetId && !pending) showSet(designer, request.id);
  };

  const { events } = surroundings;
  events.addEventListener(TASK_STORE_CHANGE_EVENT, refresh);
  const unsubscribe = designer.wholeSet.subscribe(showWholeSetV2Request);
  refresh();
  return () => {
    events.removeEventListener(TASK_STORE_CHANGE_EVENT, refresh);
    unsubscribe();
    callOff();
  };
}
