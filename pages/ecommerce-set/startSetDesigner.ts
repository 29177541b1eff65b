import { parseSetCapabilities } from '../../contracts/ecommerce-set/setModels';
import { retryWhile } from '../base/retryWhile';
import { surroundings } from '../base/surroundings';
import { applyRatioFallback } from './form/formActions';
import { followOutputFolder } from './form/outputFolder';
import { keepPromptDraft } from './form/promptDraft';
import { releaseThumbnail } from './form/referenceActions';
import { resumePreviewChild } from './generation/resumePreviewChild';
import { endChildlessParents, followSetRecords, showUnfinishedSet } from './records/followSetRecords';
import {
  checkLostRequest,
  recoverPendingOnMount,
  sweepParkedRequests,
  watchCurrentRequest,
} from './requests/recoverSetRequests';
import type { SetDesigner } from './state/SetDesigner';

const PARKED_SWEEP_MS = 15_000;
const PREVIEW_REQUERY_MS = 30_000;

/** Runs the step now, and again each time the pause after it has passed. */
function repeat(
  designer: SetDesigner,
  pauseMs: number,
  step: (designer: SetDesigner) => unknown,
): () => void {
  const isCurrent = designer.beginOperation();
  let cancel = () => {};
  const run = async () => {
    if (!isCurrent()) return;
    await step(designer);
    if (isCurrent()) cancel = surroundings.after(pauseMs, run);
  };
  void run();
  return () => cancel();
}

/** Until there is an answer, the defaults are in force. */
async function loadCapabilities(designer: SetDesigner): Promise<void> {
  const isCurrent = designer.beginOperation();
  const reply = await retryWhile(isCurrent, () => designer.api.getEcommerceSetCapabilities());
  if (isCurrent()) designer.set({ capabilities: parseSetCapabilities(reply) });
}

/** Saves the images of ordered sets and keeps the records of the sets up to date. Returns its stop. */
export function followSets(designer: SetDesigner): () => void {
  endChildlessParents(designer);
  const stopRecords = followSetRecords(designer);
  designer.poster.start();
  designer.wholeSet.start();
  return () => {
    designer.endOperations();
    designer.poster.stop();
    designer.wholeSet.stop();
    stopRecords();
  };
}

/** Restores the page and starts all that goes on while it is mounted, shown or not. Returns its stop. */
export function startSetDesigner(designer: SetDesigner): () => void {
  const stops = [
    followOutputFolder(designer),
    keepPromptDraft(designer),
    designer.store.subscribe(() => applyRatioFallback(designer)),
    watchCurrentRequest(designer),
  ];
  recoverPendingOnMount(designer);
  stops.unshift(followSets(designer));
  showUnfinishedSet(designer);
  stops.push(
    repeat(designer, PARKED_SWEEP_MS, checkLostRequest),
    repeat(designer, PARKED_SWEEP_MS, sweepParkedRequests),
    repeat(designer, PREVIEW_REQUERY_MS, resumePreviewChild),
  );
  void loadCapabilities(designer);
  return () => {
    for (const stop of stops) stop();
    designer.state.references.forEach(releaseThumbnail);
  };
}
