import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { uploadFiles } from '../../api/uploads/uploads';

export type UploadApi = Parameters<typeof uploadFiles>[0];

/** Uploads the product photo, then the buyer's. `assertWanted` is asked after each. */
export async function uploadBuyerShowPhotos(
  api: UploadApi,
  { productFile, referenceFile }: { productFile: File; referenceFile?: File },
  { assertWanted, incomplete }: { assertWanted(): void; incomplete: string },
) {
  const upload = async (file: File, kind: string) => {
    const [url] = await uploadFiles(api, [file], kind);
    assertWanted();
    if (!url) throw new UserRefusal(incomplete);
    return url;
  };
  const productUrl = await upload(productFile, 'product');
  return { productUrl, referenceUrl: referenceFile && (await upload(referenceFile, 'reference')) };
}
