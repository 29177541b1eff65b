/** What `video.test.ts` uses inside the page. */
export { buildMinimaxH3Request } from '../../contracts/video/minimaxH3Request';
export {
  findMotionTransferCapability,
  mergeMotionTransferOptions,
} from '../../contracts/video/motionTransfer';
export { isOmniParameterRefusal } from '../../contracts/video/omniRequest';
export { isVideoJobDeliverable } from '../../contracts/video/videoJob';
export * from '../../contracts/video/videoToolJob';
export { createApiClient, publicApi } from '../../pages/api/ApiClient';
export { resultUrlsFromResponse } from '../../pages/api/taskReply';
export { quoteFingerprintAndPoints, uploadMaterialReference } from '../../pages/video/studioReplies';
