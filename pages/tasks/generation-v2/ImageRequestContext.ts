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

/** What the request steps need: the API client, the journal and the listeners. */
export interface ImageRequestContext {
  api: ImageCalls;
  list: ImageRequestList;
  texts?: ImageRequestTexts;
  /** Notifies the page and puts the message on the request's card. */
  report(state: TaskLifecycleEvent['state'], task: PendingImageRequest, message?: string): TaskLifecycleEvent;
}
