import type { PendingImageRequest } from './PendingImageRequest';

/** A change in a request's state. */
export interface TaskLifecycleEvent {
  task: PendingImageRequest;
  state: /** Stored, and not sent. */
    | 'awaiting_confirmation'
    /** Refused, since its price had changed: it may be priced and sent again. */
    | 'quote_changed'
    /** Possibly sent; no task id yet. */
    | 'unknown'
    /** The service knows the task, but its status can't be read. */
    | 'query_paused'
    /** The service accepted nothing. */
    | 'rejected'
    | 'accepted'
    | 'result_ready'
    | 'terminal_failed'
    /** The service has answered, and the answer could not be stored. */
    | 'storage_blocked';
  /** Empty for what the page needn't tell. */
  message?: string;
}
