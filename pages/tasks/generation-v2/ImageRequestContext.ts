import type { ApiClient } from '../../api/ApiClient';
import type { ImageRequestList } from './ImageRequestList';
import type { PendingImageRequest } from './PendingImageRequest';
import type { TaskLifecycleEvent } from './TaskLifecycleEvent';

export type ImageCalls = Pick<
  ApiClient,
  | 'getGenerationV2Capabilities'
  | 'quoteGenerationV2'
  | 'submitGenerationV2'
  | 'queryTask'
  | 'lookupGenerationV2Request'
>;

/** Where requests are worked on: the service, the stored list, and whoever wants to hear of them. */
export interface ImageRequestContext {
  api: ImageCalls;
  list: ImageRequestList;
  /** Tells the page, and puts the message on the request's card. */
  report(state: TaskLifecycleEvent['state'], task: PendingImageRequest, message?: string): TaskLifecycleEvent;
}
