import { type AgentAssetRef, toWireAssetRef } from '../conversation/agentAssets';
import { type AgentTurnState, isTurnFinished } from '../conversation/reduceTurnEvent';
import { toolResultMedia } from '../conversation/toolResultMedia';
import type { AgentConversationDetail } from './agentRuntimeClient';
import { isAwaitedStep, type NotedTurn } from './TurnResults';

/**
 * A task goes on when its turn is stopped, but no event reports its results: they only appear among the conversation's
 * assets. Answers the stopped turns that get some of them, with the results in their open step.
 */
export function withLateResults(
  turns: Readonly<Record<string, AgentTurnState>>,
  listed: AgentConversationDetail['turns'] = [],
  assets: readonly AgentAssetRef[],
  noted: readonly NotedTurn[],
): AgentTurnState[] {
  const known = listed.flatMap(({ turn_id, id, latest_seq = 0 }) => {
    const turn = turns[turn_id ?? id ?? ''];
    return turn && isTurnFinished(turn) && turn.seq >= latest_seq ? turn : [];
  });
  const awaited = known.filter(({ tools }) => tools.some(isAwaitedStep));
  // The results of a turn whose events are still to come would look like late ones.
  if (awaited.length === 0 || known.length < listed.length) return [];

  const reported = known.flatMap(({ tools }) => tools.flatMap(toolResultMedia)).map(({ url }) => url);
  const late = assets.filter(({ role, url }) => role === 'result' && !reported.includes(url));
  const noteOf = ({ id }: AgentTurnState) => noted.find(({ turnId }) => turnId === id);
  const isSavedFor = (note: NotedTurn | undefined, id: string) => note?.lateIds?.includes(id) === true;
  /** The next turn that this computer waits for, else any other. */
  const taker =
    awaited.find((turn) => noteOf(turn) && !noteOf(turn)?.lateIds) ?? awaited.find((turn) => !noteOf(turn));

  return awaited.flatMap((turn) => {
    const own = late.filter(({ id }) =>
      turn === taker ? !noted.some((note) => isSavedFor(note, id)) : isSavedFor(noteOf(turn), id),
    );
    if (own.length === 0) return [];
    const step = turn.tools.find(isAwaitedStep);
    const result = { ...step?.result, references: own.map(toWireAssetRef) };
    return { ...turn, tools: turn.tools.map((tool) => (tool === step ? { ...tool, result } : tool)) };
  });
}
