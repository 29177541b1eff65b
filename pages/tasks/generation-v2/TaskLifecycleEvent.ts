import type { PendingImageRequest } from './PendingImageRequest';

/** What has just become of a request. */
export interface TaskLifecycleEvent {
  task: PendingImageRequest;
  state: /** Stored, and not sent. */
    | 'awaiting_confirmation'
    /** Refused, since its price had changed: it may be priced and sent again. */
    | 'quote_changed'
    /** Perhaps sent; the service hasn't named a task yet. */
    | 'unknown'
    /** The service knows the task, but doesn't tell how it stands. */
    | 'query_paused'
    /** The service took nothing on. */
    | 'rejected'
    | 'accepted'
    | 'result_ready'
    | 'terminal_failed'
    /** The service has answered, and the answer could not be stored. */
    | 'storage_blocked';
  message?: string;
}
