import { type Message, noMessage } from '../../ui/Tone';
import type { QuoteReview } from './createImageRequestCoordinator';
import type { PendingImageRequest } from './PendingImageRequest';
import type { PreviewOptions } from './ResultPreview';
import { noCapability, type RunnerCapability } from './RunnerCapability';
import type { PrepareResult } from './settleImageRequest';
import type { TaskLifecycleEvent } from './TaskLifecycleEvent';

/** Supplied by the page; read on every use, since it changes between renders. */
export interface WorkflowPage extends PreviewOptions {
  /** Raised by the page whenever its form changes. */
  draftRevisionRef: { current: number };
  onEvent?(event: TaskLifecycleEvent): void;
  /** Receives failures and cancellations, for a page that shows nothing else of `message`. */
  onNotice?(message: Message): void;
  prepareResult?: PrepareResult;
}

export interface WorkflowState {
  readonly capability: RunnerCapability;
  /** The requests whose outcome is open. */
  readonly pending: readonly PendingImageRequest[];
  /** Quoted and awaiting the user's confirmation. */
  readonly review: QuoteReview | null;
  readonly busy: boolean;
  readonly message: Message;
}

/** Lets a page queue the sending of a stored batch, and prepare the next one meanwhile. */
export interface BatchHandoff {
  /** False once the page has stopped this batch. */
  isCurrent(): boolean;
  /** Runs the step after those of earlier batches, and passes its failure on. */
  enqueue(send: () => Promise<void>): Promise<void>;
}

export interface QuoteOptions {
  /**
   * The keys of the pictures that a press asks for, see `planOrder`. Each gets one request: the one that an earlier
   * press left unsent, else a new one.
   */
  asked: readonly string[];
  /** Where the files go, also those of requests from an earlier press; a function if each has a folder of its own. */
  outputDir?: string | ((request: PendingImageRequest) => string);
  /**
   * For pages with one picture a press: a press while the picture is generated asks for another one, and only an
   * unanswered request refuses it.
   */
  allowsAnother?: boolean;
  /** Hold the priced requests until `confirmQuote`. Edits of the form don't drop them, `cancelPending` does. */
  quoteOnly?: boolean;
}

export const emptyState: WorkflowState = {
  capability: noCapability('正在读取服务端能力'),
  pending: [],
  review: null,
  busy: false,
  message: noMessage,
};
