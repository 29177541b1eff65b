/*
 * Wraps handlers below one canvas so that each gets a canvas that belongs to the caller and has
 * its ended runs written in. Plain routes stop there, while change routes add replay by operation
 * id, the revision check and the raise. A change therefore passes through canvasOf,
 * commitEndedRuns, the replay lookup and the revision check before its handler runs.
 */
import type { Route, SignedInCall } from '../http/Call';
import { text } from '../http/read';
import { Refusal } from '../http/refusals';
import type { RequestKind } from '../scenarios/Scenario';
import { type Canvas, canvasOf, type Fields } from './Canvas';
import { commitEndedRuns } from './commitEndedRuns';

export const CANVAS_PREFIX = '/client/canvas';

type Handler = (canvas: Canvas, call: SignedInCall) => object;

/** A route below one canvas that leaves its revision alone. */
export const canvasRoute = (
  method: Route['method'],
  path: string,
  handle: Handler,
  kind?: RequestKind,
): Route => ({
  method,
  path: `${CANVAS_PREFIX}/:canvasId${path}`,
  form: 'wrappable',
  kind,
  handle(call: SignedInCall) {
    const canvas = canvasOf(call);
    // Must come before the handler, which would otherwise see nodes still running although their
    // task has ended.
    commitEndedRuns(canvas, call.state);
    return handle(canvas, call);
  },
});

/**
 * A route that raises the revision by one. A known operation id gets its first reply again, and a stale revision is
 * refused. The handler must refuse before it changes anything.
 */
export function changeRoute(
  method: Route['method'],
  path: string,
  change: Handler,
  kind: RequestKind = 'canvasChange',
) {
  function handle(canvas: Canvas, call: SignedInCall): object {
    const { body, query, state } = call;
    const operationId = text(body.client_op_id);
    const first = canvas.replies.get(operationId);
    // Replay comes before the revision check because a retry still carries the old revision and
    // would be refused as stale. Only replies that have a replayed field get it set to true.
    if (first) return 'replayed' in first ? { ...first, replayed: true } : first;
    // A DELETE may name its revision in the query, and the operation id is then optional.
    const isInQuery = method === 'DELETE' && 'expected_revision' in query;
    const expected = isInQuery ? Number(query.expected_revision) : body.expected_revision;
    if (!Number.isInteger(expected) || (!isInQuery && !operationId))
      throw new Refusal('badRequest', 'no expected_revision or client_op_id');
    if (expected !== canvas.revision) throw conflict(Number(expected), canvas.revision);
    // The copy detaches the stored reply from live nodes and groups, so a later edit cannot alter
    // what a replay returns.
    const reply = structuredClone(change(canvas, call)) as Fields;
    canvas.revision += 1;
    canvas.updatedAt = state.clock.now();
    // A refused change never gets this far, so its operation id can be used again.
    if (operationId) canvas.replies.set(operationId, reply);
    return reply;
  }
  return canvasRoute(method, path, handle, kind);
}

function conflict(expected: number, actual: number): Refusal {
  const detail = { code: 'canvas.revision_conflict', expected_revision: expected, actual_revision: actual };
  return new Refusal('canvasChanged', undefined, { detail: { ...detail, message: '画布已更新' } });
}
