import { apiErrorStatus } from '../../../contracts/errors/ApiRequestError';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import { asPlainObject } from '../../../contracts/values/records';
import { pageWide, surroundings } from '../../base/surroundings';

export interface CanvasRevisionConflict {
  expected: number;
  actual: number;
}

const operationCounter = pageWide(() => ({ count: 0 }));

export function nextCanvasOpId(): string {
  const counter = operationCounter();
  counter.count += 1;
  return `canvas-op:${surroundings.now().toString(36)}:${counter.count}`;
}

export function revisionConflictOf(error: unknown): CanvasRevisionConflict | null {
  const { payload, detail } = asPlainObject(error);
  const reason = asPlainObject(asPlainObject(payload).detail ?? detail ?? error);
  if (reason.code !== 'canvas.revision_conflict') return null;
  return { expected: Number(reason.expected_revision ?? -1), actual: Number(reason.actual_revision ?? -1) };
}

/** The text shown for a failed step. */
export const canvasErrorMessage = (error: unknown, fallback = '操作暂未完成，请重试'): string =>
  failureMessage(error, fallback).text;

/** The notice after a conflict, and the refusal of a run whose node was changed meanwhile. */
export const CANVAS_REFRESHED = '画布已在别处更新，已为你刷新';

export const PLACEHOLDER_NODE_PREFIX = 'optimistic-node:';
const PLACEHOLDER_EDGE_PREFIX = 'optimistic-edge:';

/** A placeholder is shown before the service has answered. Its id is never sent. */
export const isPlaceholderId = (id: string): boolean =>
  id.startsWith(PLACEHOLDER_NODE_PREFIX) || id.startsWith(PLACEHOLDER_EDGE_PREFIX);

/** The id of the edge that was added together with a placeholder node. */
export const placeholderEdgeId = (nodeId: string): string =>
  nodeId.replace(PLACEHOLDER_NODE_PREFIX, PLACEHOLDER_EDGE_PREFIX);

/** Whether the service refused a request for good. After any other failure it may have been carried out. */
export function isDefiniteRefusal(error: unknown): boolean {
  const status = apiErrorStatus(error) ?? 0;
  return status >= 400 && status < 500 && ![401, 408, 409, 429].includes(status);
}
