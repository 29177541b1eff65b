import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { makeClientRequestId } from '../../base/requestIds';
import type { PendingImageRequest } from '../../tasks/generation-v2/PendingImageRequest';
import type { ProductPageProps } from '../ProductPageProps';
import {
  type BuyerShowOptions,
  type BuyerShowSubject,
  buildBuyerShowTask,
  buyerShowRequestKey,
  defaultBuyerShowOptions,
} from './buyerShowTask';
import { uploadBuyerShowPhotos } from './uploadBuyerShowPhotos';

export interface BuyerShowForm extends BuyerShowOptions, BuyerShowSubject {
  readonly productFile?: File;
  readonly referenceFile?: File;
}

export const emptyBuyerShowForm: BuyerShowForm = {
  ...defaultBuyerShowOptions,
  productName: '',
  category: '',
  scene: '',
};

/** Names the set of photos that the form asks for. */
export const buyerShowKey = (form: BuyerShowForm, businessMode: BusinessMode): string =>
  buyerShowRequestKey({ ...form, page: 'buyer_show', businessMode }, form);

/** Uploads the photos and makes the one request of the form. */
export async function prepareBuyerShow(
  { apiClient, session, businessMode }: Omit<ProductPageProps, 'title'>,
  order: BuyerShowForm & { productFile: File; outputDir: string },
  isWanted: () => boolean,
): Promise<PendingImageRequest> {
  const urls = await uploadBuyerShowPhotos(apiClient, order, {
    incomplete: '素材上传未完成，请重试',
    assertWanted() {
      if (!isWanted()) throw new UserRefusal('账号或参数已变化，尚未提交', { reason: 'outdated' });
    },
  });
  const id = makeClientRequestId(`${businessMode}-buyer-show-v2`, session);
  const task = buildBuyerShowTask({ ...order, ...urls, id, page: 'buyer_show', businessMode, session });
  return { ...task, details: { ...task.details, pictureKey: buyerShowKey(order, businessMode) } };
}
