import { UserRefusal } from '../../contracts/errors/customerMessage';
import { createLimiter } from '../../contracts/values/createLimiter';
import { uploadFiles } from '../api/uploads/uploads';
import { makeScopeGuard } from '../base/makeScopeGuard';

/** More at once would only make each upload slower, until it times out. */
const UPLOADS_AT_ONCE = 4;

export type SharedUploads = (file: File, kind: string) => Promise<string>;

/** Returns the uploader of one run. A file that several requests use is uploaded once. */
export function createSharedUploads(api: Parameters<typeof uploadFiles>[0]): SharedUploads {
  const isCurrent = makeScopeGuard();
  const limit = createLimiter(UPLOADS_AT_ONCE);
  const uploads = new Map<File, Promise<string>>();

  async function send(file: File, kind: string): Promise<string> {
    const [url] = isCurrent() ? await uploadFiles(api, [file], kind) : [];
    if (!isCurrent()) throw new UserRefusal('账号已切换，本次未提交');
    if (!url) throw new UserRefusal('商品或辅助素材上传失败，尚未提交生成');
    return url;
  }

  return (file, kind) => {
    const url = uploads.get(file) ?? limit(() => send(file, kind));
    uploads.set(file, url);
    return url;
  };
}
