import { type AgentAssetRef, toWireAssetRef } from '../conversation/agentAssets';
import { type AgentToolCall, type AgentTurnState, isTurnFinished } from '../conversation/reduceTurnEvent';
import { toolResultMedia } from '../conversation/toolResultMedia';
import type { AgentConversationDetail } from './agentRuntimeClient';
import { isOpenStep, type NotedTurn } from './TurnResults';

/**
 * Tasks go on when their turn is stopped, but no event reports their results: they only appear among the conversation's
 * assets, one after the other. Answers the stopped turns that get some of them, with the results in their open step.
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
  const stopped = known.flatMap((turn) => {
    const step = turn.tools.find(isOpenStep);
    const note = noted.find(({ turnId }) => turnId === turn.id);
    return step ? { turn, step, note, media: toolResultMedia(step) } : [];
  });
  // The results of a turn whose events are still to come would look like late ones.
  if (stopped.length === 0 || known.length < listed.length) return [];

  const isShownIn = (step: AgentToolCall, { url }: AgentAssetRef) =>
    toolResultMedia(step).some((medium) => medium.url === url);
  const ended = known.flatMap(({ tools }) => tools.filter((step) => !isOpenStep(step)));
  const late = assets.filter(
    (asset) => asset.role === 'result' && !ended.some((step) => isShownIn(step, asset)),
  );
  const ownerOf = (asset: AgentAssetRef) =>
    stopped.find(({ step, note }) => isShownIn(step, asset) || note?.lateIds?.includes(asset.id));
  /** This computer waits for the results of noted turns. */
  const waiting = stopped.find(({ note, media }) => note && !note.lateIds && media.length === 0);
  const given = new Map(stopped.map((one) => [one, [] as AgentAssetRef[]]));
  let owner = stopped.find(({ note }) => !note) ?? stopped.at(-1);
  for (const asset of late) {
    owner = ownerOf(asset) ?? waiting ?? owner;
    if (owner && !isShownIn(owner.step, asset)) given.get(owner)?.push(asset);
  }

  return [...given].flatMap(([{ turn, step, media }, added]) => {
    if (added.length === 0) return [];
    const references = [...media.map((medium) => ({ ...medium, role: 'result' as const })), ...added];
    const result = { ...step.result, references: references.map(toWireAssetRef) };
    return { ...turn, tools: turn.tools.map((tool) => (tool === step ? { ...tool, result } : tool)) };
  });
}
