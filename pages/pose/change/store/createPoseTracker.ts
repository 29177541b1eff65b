/*
 * Moves requests from the journal towards finished tasks, one tick at a time. A request with an
 * unknown outcome is looked up; once its task is found, the task is queried, and the answer is
 * merged into the state and offered to saving. Lookups and queries share one set of ids in flight,
 * so an id never has two calls at once, and one limiter for all calls. Poll states and the lookup
 * backoff decide when an id is due again. At the start, the cards are rebuilt before the first
 * tick, which relies on them.
 */
import { type PoseHistoryItem, type PoseTask, poseWireRequestId } from '../../../../contracts/pose/PoseTask';
import { createLimiter } from '../../../../contracts/values/createLimiter';
import { isSameJson } from '../../../../contracts/values/records';
import { createPollBackoff } from '../../../base/createPollBackoff';
import { isWithin } from '../../../base/isWithin';
import { surroundings } from '../../../base/surroundings';
import { FRESH_POLL_STATE, type PosePollState, pollStateAfterQuery } from '../results/posePollState';
import {
  hasNewerAttempt,
  isPoseTaskFinished,
  isStalePoseTaskSnapshot,
  mergePoseTaskSnapshot,
} from '../results/poseSnapshots';
import {
  failureFields,
  isPrecheckRejectedCause,
  NEVER_ARRIVED,
  poseErrorText,
  RECONNECTING,
} from '../submit/poseErrors';
import { type PosePendingEntry, requestIdOf } from '../submit/posePendingJournal';
import { prunablePoseEntries } from '../submit/prunablePoseEntries';
import type { PoseContext } from './createPoseContext';
import type { PoseFolder } from './createPoseFolder';
import type { PoseSaving } from './createPoseSaving';
import { isOfPress } from './lastPosePresses';
import type { PoseTaskCard } from './PoseState';
import { cardsInDisplayOrder, hasCard, isBeingSent, rebuildPoseTaskCards } from './poseTaskCards';

export type PoseTracker = ReturnType<typeof createPoseTracker>;

/** Follows every request to its outcome: looks up the open ones, polls the tasks, and hands results to saving. */
export function createPoseTracker(context: PoseContext, saving: PoseSaving, folder: PoseFolder) {
  const { api, pending, get, set, isCurrent } = context;
  // A missing entry means that the task hasn't been asked about since it was first seen or since
  // its newest attempt began.
  const polls = new Map<string, PosePollState>();
  const lookups = createPollBackoff();
  /** Task ids and request ids with a call under way or waiting for its turn. */
  const inFlight = new Set<string>();
  const inTurn = createLimiter(6);

  // The id is taken before waiting for a turn, so a queued call already blocks a second one, which
  // returns at once without waiting for the first. Whether the context is still current is checked
  // when the turn comes, and the id is released even if the call throws.
  async function exclusively(id: string, call: () => Promise<void>): Promise<void> {
    if (inFlight.has(id)) return;
    inFlight.add(id);
    await inTurn(async () => (isCurrent() ? call() : undefined)).finally(() => inFlight.delete(id));
  }

  // Writes to the state only if some matching card really differs, and keeps the other card
  // objects as they are. A poll that brings nothing new therefore causes no update.
  function patchCards(matches: (card: PoseTaskCard) => boolean, fields: Partial<PoseTaskCard>): void {
    const differs = (card: PoseTaskCard) =>
      matches(card) &&
      Object.entries(fields).some(([name, value]) => card[name as keyof PoseTaskCard] !== value);
    const { cards } = get();
    if (cards.some(differs))
      set({ cards: cards.map((card) => (differs(card) ? { ...card, ...fields } : card)) });
  }

  function applySnapshot(incoming: PoseTask): void {
    const { mainTaskId } = incoming;
    const stored = get().tasks[mainTaskId];
    // A stale snapshot ends here: it neither changes the task nor starts a save.
    if (stored && isStalePoseTaskSnapshot(stored, incoming)) return;
    // A newer attempt starts with a fresh poll state, so the long pause reached by the previous
    // one doesn't delay it.
    if (stored && hasNewerAttempt(stored, incoming)) polls.delete(mainTaskId);
    const task = stored ? mergePoseTaskSnapshot(stored, incoming) : incoming;
    if (!isSameJson(task, stored)) set({ tasks: { ...get().tasks, [mainTaskId]: task } });
    // Runs even when the snapshot changed nothing, because the results may still be unsaved.
    saving.saveAutomatically(mainTaskId);
  }

  const queryFailure = (error: unknown) => `任务查询暂不可用：${poseErrorText(error)}`;

  /** The card gives the reason of a first failure; later ones only say that the client reconnects. */
  function query(taskId: string): Promise<void> {
    // Read before the call, since finish writes the entry that it tests. An earlier success counts
    // too: after one good answer, the next failure already gives the reconnecting text.
    const isFirst = !polls.has(taskId);
    const isOwn = (card: PoseTaskCard) => card.mainTaskId === taskId;
    const finish = (hasFailed: boolean) =>
      polls.set(
        taskId,
        pollStateAfterQuery(polls.get(taskId) ?? FRESH_POLL_STATE, hasFailed, surroundings.now()),
      );
    return exclusively(taskId, async () => {
      try {
        const task = await api.queryPoseTask(
          taskId,
          pending.readAll().find((each) => each.mainTaskId === taskId)?.queryRoute,
        );
        // Must come before applySnapshot, which deletes the poll state on a newer attempt; the
        // other way round, finish would put an entry back.
        finish(false);
        applySnapshot(task);
        patchCards(isOwn, { error: '' });
      } catch (error) {
        finish(true);
        patchCards(isOwn, { error: isFirst ? queryFailure(error) : RECONNECTING });
      }
    });
  }

  /** The request is never sent again, however long the service doesn't know it. */
  function lookUp(entry: PosePendingEntry): Promise<void> {
    const requestId = requestIdOf(entry);
    const isOwn = (card: PoseTaskCard) => card.clientRequestId === requestId;
    return exclusively(requestId, async () => {
      try {
        const task = await pending.recover(requestId);
        if (!task) return recordMiss(entry);
        // The task id goes into the card before the query starts, because query finds its cards by
        // that id.
        patchCards(isOwn, { status: 'accepted', mainTaskId: task.mainTaskId, error: '' });
        // A request without a card takes the place of the shown task only if nothing is shown yet.
        if (!hasCard(entry) && !get().shownTaskId) set({ shownTaskId: task.mainTaskId });
        void query(task.mainTaskId);
      } catch (error) {
        // A precheck rejection is final: the card fails and the folder job is told. After any
        // other error the card keeps its status and only shows the reason.
        const isRejected = isPrecheckRejectedCause(error);
        if (isRejected) folder.failPrecheckRejectedFolderJob(requestId, error);
        // A request without a card has nowhere else to report, so its failure goes to the status
        // line.
        if (!hasCard(entry)) context.sayFailure(error, isRejected ? '' : `${RECONNECTING}：`);
        if (!hasCard(entry) && !isRejected) context.keepWhile(context.isReconnecting);
        patchCards(
          isOwn,
          isRejected ? { status: 'failed', ...failureFields(error) } : { error: queryFailure(error) },
        );
      } finally {
        lookups.finish(requestId, true);
      }
    });
  }

  function recordMiss(entry: PosePendingEntry): void {
    const requestId = requestIdOf(entry);
    // Asks the journal again, since the entry passed in was read before the lookup and may hold an
    // older status.
    const isMissing = pending.find(requestId)?.status === 'missing';
    if (isMissing && !hasCard(entry)) context.say(NEVER_ARRIVED);
    patchCards(
      (card) => card.clientRequestId === requestId && card.status === 'submit_unknown',
      isMissing ? { status: 'missing', error: NEVER_ARRIVED } : { error: RECONNECTING },
    );
  }

  /**
   * Cards in the order on screen, the shown task, and single requests that a later one took the place of. Saved ones
   * are only read to be shown.
   */
  function followedTaskIds(): string[] {
    const { active, cards, shownTaskId, journal } = get();
    const isWanted = (id: string) => active || !saving.isSaved(id);
    // Saved single requests are left out even while the page is active, unlike saved tasks with a
    // card.
    const singles = journal.filter((entry) => !hasCard(entry) && !saving.isSaved(entry.mainTaskId ?? ''));
    const ids = [...cardsInDisplayOrder(cards), ...singles].map(({ mainTaskId = '' }) => mainTaskId);
    // The shown task goes first and the Set removes its second mention: with t2 shown and cards t1
    // and t2, the result is t2, t1. Empty ids, from requests that have no task yet, are filtered
    // out.
    return [...new Set([shownTaskId, ...ids])].filter((id) => id && isWanted(id));
  }

  /** A request whose own reply is still awaited is left to its submitter. */
  function openEntries(): PosePendingEntry[] {
    const { journal, cards, busy } = get();
    const sending = new Set(cards.filter(isBeingSent).map((card) => card.clientRequestId));
    // While busy, every request without a card is held back, but one with a card only if that very
    // card is being sent. When not busy, nothing is held back.
    const isSending = (entry: PosePendingEntry) =>
      busy && (!hasCard(entry) || sending.has(requestIdOf(entry)));
    return journal.filter((entry) => entry.status === 'submit_unknown' && !isSending(entry));
  }

  function prune(): void {
    const { tasks } = get();
    const factsOf = (id: string) => ({ status: tasks[id]?.status, isSaved: saving.isSaved(id) });
    try {
      const unfinished = get().presses.filter(({ isComplete }) => !isComplete);
      // Entries of a press that isn't complete are reported as needed, which prunablePoseEntries
      // takes into account along with the plan and each task's status.
      const isNeeded = (entry: PosePendingEntry) => unfinished.some((press) => isOfPress(press, entry));
      const prunable = prunablePoseEntries(pending.readAll(), get().plan, factsOf, isNeeded);
      pending.clear(...prunable.map(requestIdOf));
    } catch {
      // The next step prunes them.
    }
  }

  function tick(): void {
    prune();
    folder.followJournal();
    for (const entry of openEntries()) {
      // The flight check comes first, so that begin isn't called for a request whose lookup is
      // still running.
      if (!inFlight.has(requestIdOf(entry)) && lookups.begin(requestIdOf(entry))) void lookUp(entry);
    }
    for (const taskId of followedTaskIds()) {
      const task = get().tasks[taskId];
      const { pauseMs, queriedAt } = polls.get(taskId) ?? FRESH_POLL_STATE;
      // A finished task isn't polled again, but it is offered to saving on each tick as long as it
      // is followed. Others are queried once their pause has passed: with a pause of 4000 ms, a
      // task asked about 1000 ms ago is skipped.
      if (task && isPoseTaskFinished(task)) saving.saveAutomatically(taskId);
      else if (!isWithin(pauseMs, queriedAt)) void query(taskId);
    }
  }

  return {
    applySnapshot,
    firstQuery: query,

    /** Rebuilds the cards from the journal and the plan, and asks the service about each request. */
    start(): void {
      folder.followJournal();
      const journal = pending.readAll();
      // The newest request without a card becomes the shown task; without one, or before it has a
      // task id, nothing is shown.
      const lastSingle = journal.findLast((entry) => !hasCard(entry));
      set({
        journal,
        cards: rebuildPoseTaskCards(journal, get().plan),
        shownTaskId: lastSingle?.mainTaskId ?? '',
      });
      void saving.showSaved(journal.flatMap(({ mainTaskId }) => mainTaskId ?? []));
      // The service may know them by now.
      for (const entry of journal) if (entry.status === 'missing') void lookUp(entry);
      // A tick looks up only requests of unknown outcome, so the missing ones had to be taken up
      // separately.
      tick();
    },

    /** Requests that the service didn't know for long, and lists now: the form must not pay for them again. */
    takeUpListed(items: readonly PoseHistoryItem[]): void {
      // The list carries ids in their wire form, so each journal id is converted before it is
      // compared.
      const listed = new Set(items.map(({ clientRequestId }) => clientRequestId));
      for (const entry of pending.readAll())
        if (entry.status === 'missing' && listed.has(poseWireRequestId(requestIdOf(entry))))
          void lookUp(entry);
    },

    /** Takes each request a step further, if one is due. */
    tick,
  };
}
