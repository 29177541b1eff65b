/** What `cloudCalls.test.ts` uses inside the page. */
export { isLoginExpiredError } from '../../contracts/errors/loginExpiry';
export { createApiClient, publicApi } from '../../pages/api/ApiClient';
export { downloadResultImage, normalizeProductGptFastAssets } from '../../pages/api/browserImages';
export { getDeviceId } from '../../pages/api/rememberedLogin';
export { uploadFiles } from '../../pages/api/uploads/uploads';
