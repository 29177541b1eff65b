import type { ApiClient } from '../../api/ApiClient';
import { createSharedUploads } from '../createSharedUploads';
import type { BatchLine } from './planBatchLines';

export interface LineUrls {
  main: string;
  model: string[];
  scene: string[];
}

/** Returns the uploader of one run's lines. */
export function createLineUploads(api: ApiClient, kinds: Record<keyof LineUrls, string>) {
  const upload = createSharedUploads(api);
  return async ({ file, modelFiles, sceneFiles }: BatchLine): Promise<LineUrls> => {
    const [main, model, scene] = await Promise.all([
      upload(file, kinds.main),
      Promise.all(modelFiles.map((each) => upload(each, kinds.model))),
      Promise.all(sceneFiles.map((each) => upload(each, kinds.scene))),
    ]);
    return { main, model, scene };
  };
}
