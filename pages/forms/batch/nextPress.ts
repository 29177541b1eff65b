import type { CardState, CardStep } from '../../tasks/cards/cardState';
import { isSent, isUnsent } from '../../tasks/generation-v2/PendingImageRequest';
import type { GenerationTask } from '../../tasks/records/GenerationTask';

/** A picture of the form and its state; no state means it was never requested. */
export interface AskedPicture<Source> {
  source: Source;
  state?: CardState;
  /** Its request never reached the service. */
  isLost?: boolean;
}

type Outcome = Omit<AskedPicture<unknown>, 'source'>;

const isAt = ({ state }: Outcome, ...steps: CardStep[]): boolean =>
  state !== undefined && steps.includes(state.step);

/** Requesting it again would generate and charge it twice. */
export const isTaken = (picture: Outcome) =>
  !picture.isLost && isAt(picture, 'running', 'saving', 'checking');

/** It was or may have been charged, so it is requested again only on purpose. */
export const isHeld = (picture: Outcome) => !picture.isLost && isAt(picture, 'unsaved', 'stopped');

export interface NextPress<Source> {
  sources: Source[];
  /** These requests were prepared before, and are only priced and sent. */
  isContinued: boolean;
  /** Every picture of the form is in progress. */
  isUnderWay: boolean;
  /** How many pictures will be paid for. */
  count: number;
  /** Which pictures are skipped, or will be charged again although they may exist. */
  note: string;
}

/**
 * A click requests only the missing pictures, so a refused one can be retried without paying for the others. When
 * none is missing or running, it requests all of them again. `requests` are this form's v2 requests.
 */
export function nextPress<Source>(
  pictures: readonly AskedPicture<Source>[],
  requests: readonly GenerationTask[],
): NextPress<Source> {
  const missing = pictures.filter(
    (picture) => !isTaken(picture) && !isHeld(picture) && !isAt(picture, 'done'),
  );
  const isAnew = missing.length === 0 && !pictures.some(isTaken);
  const sources = (isAnew ? pictures : missing).map(({ source }) => source);
  const unsent = requests.filter(isUnsent);
  const hasSent = requests.some(isSent);
  const isContinued = unsent.length > 0 && !hasSent;
  const isUnderWay = hasSent || (sources.length === 0 && pictures.length > 0 && !isContinued);
  return {
    sources,
    isContinued,
    isUnderWay,
    count: (isContinued ? unsent : sources).length || pictures.length,
    note: isContinued || isUnderWay ? '' : noteOf(pictures, sources.length),
  };
}

/**
 * The press that the form showed, without what has been begun since, such as by 重新生成 on a card. The form may not
 * have rendered that yet, and what it showed as missing must not turn into all pictures again.
 */
export function withoutTaken<Source>(
  shown: NextPress<Source>,
  pictures: readonly AskedPicture<Source>[],
): NextPress<Source> {
  const taken = new Set(pictures.filter(isTaken).map(({ source }) => source));
  const sources = shown.sources.filter((source) => !taken.has(source));
  if (shown.isContinued || sources.length === shown.sources.length) return shown;
  return { ...shown, sources, count: sources.length, isUnderWay: shown.isUnderWay || sources.length === 0 };
}

function noteOf(pictures: readonly AskedPicture<unknown>[], count: number): string {
  const others = pictures.length - count;
  if (others > 0) return `本次只生成 ${count} 张，其余 ${others} 张不重复生成`;
  const held = pictures.filter(isHeld).length;
  return held > 0 ? `其中 ${held} 张已提交过，可在任务卡片中保存或核查；再次生成会重新扣点` : '';
}
