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

/** A page's own wording for some of the shared steps. */
export interface ImageRequestTexts {
  quoted: string;
  totalInvalid: string;
  alreadyAccepted: string;
  sending: string;
  quoteChanged: string;
  unverified: string;
  rejected: string;
  cancelled: string;
  failed(receipt: unknown): string;
}

/** Where requests are worked on: the service, the stored list, and whoever wants to hear of them. */
export interface ImageRequestContext {
  api: ImageCalls;
  list: ImageRequestList;
  texts?: ImageRequestTexts;
  /** Tells the page, and puts the message on the request's card. */
  report(state: TaskLifecycleEvent['state'], task: PendingImageRequest, message?: string): TaskLifecycleEvent;
}
