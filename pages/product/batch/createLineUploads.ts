import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { ApiClient } from '../../api/ApiClient';
import { uploadFiles } from '../../api/uploads/uploads';
import { createLimiter } from '../../base/createLimiter';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import type { BatchLine } from './planBatchLines';

/** More at once would only make each upload slower, until it times out. */
const UPLOADS_AT_ONCE = 4;

export interface LineUrls {
  main: string;
  model: string[];
  scene: string[];
}

/** Returns the uploader of one run. A file that several lines use is uploaded once. */
export function createLineUploads(api: ApiClient, kinds: Record<keyof LineUrls, string>) {
  const isCurrent = makeScopeGuard();
  const limit = createLimiter(UPLOADS_AT_ONCE);
  const uploads = new Map<File, Promise<string>>();

  async function send(file: File, kind: string): Promise<string> {
    const [url] = isCurrent() ? await uploadFiles(api, [file], kind) : [];
    if (!isCurrent()) throw new UserRefusal('账号已切换，本次未提交');
    if (!url) throw new UserRefusal('商品或辅助素材上传失败，尚未提交生成');
    return url;
  }

  function upload(file: File, kind: string): Promise<string> {
    const url = uploads.get(file) ?? limit(() => send(file, kind));
    uploads.set(file, url);
    return url;
  }

  return async ({ file, modelFiles, sceneFiles }: BatchLine): Promise<LineUrls> => {
    const [main, model, scene] = await Promise.all([
      upload(file, kinds.main),
      Promise.all(modelFiles.map((each) => upload(each, kinds.model))),
      Promise.all(sceneFiles.map((each) => upload(each, kinds.scene))),
    ]);
    return { main, model, scene };
  };
}
