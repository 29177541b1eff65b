import { sanitizeTaskMessage, UserRefusal } from '../../../contracts/errors/customerMessage';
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

/** The text shown for a failed step. The client's own refusals are shown unchanged. */
export function canvasErrorMessage(error: unknown, fallback = '操作暂未完成，请重试'): string {
  if (error instanceof UserRefusal) return error.message;
  const { detail, message } = asPlainObject(error);
  const text = [detail, asPlainObject(detail).message, message].find(
    (candidate): candidate is string => typeof candidate === 'string' && candidate.trim() !== '',
  );
  return text ? sanitizeTaskMessage(text) : fallback;
}
