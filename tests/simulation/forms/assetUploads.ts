import { recordText } from '../../../contracts/values/fieldText';
import type { ApiClient } from '../../../pages/api/ApiClient';
import type { SignIn } from '../Flow';
import type { World } from '../world/World';

/** Gives each upload an asset id that the service knows; a photo that is uploaded again gets another one. */
export const assetUploads = (
  { account }: SignIn,
  { service: { state } }: World,
): Pick<ApiClient, 'completeUpload'> => ({
  async completeUpload(upload) {
    const { accounts, uploads } = state;
    const name = recordText(upload, ['object_key']);
    const id = `${account}-${uploads.assets.size}-${name}`;
    const url = `https://photos.test/${id}`;
    const owner = accounts.named(account);
    if (owner) uploads.assets.set(id, { id, owner, name, url, kind: 'product', type: 'image/png', size: 1 });
    return { url, asset_id: id };
  },
});
