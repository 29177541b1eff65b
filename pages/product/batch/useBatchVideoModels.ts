import { useEffect, useState } from 'react';
import { availableGoogleOmniModelIds } from '../../../contracts/video/videoCapabilities';
import type { ApiClient } from '../../api/ApiClient';
import { useShown } from '../../base/shown';

export interface BatchVideoModels {
  ids: readonly string[];
  /** Why there is no model; empty when there is one. */
  message: string;
}

const reading: BatchVideoModels = { ids: [], message: '正在读取视频模型状态…' };

/** Read again each time the page is shown, so that one failed request doesn't block it until the next sign-in. */
export function useBatchVideoModels(api: ApiClient, accessToken: string, enabled: boolean): BatchVideoModels {
  const shown = useShown();
  const [models, setModels] = useState(reading);
  useEffect(() => {
    if (!enabled || !shown || !accessToken) return;
    let isCurrent = true;
    const finish = (ids: string[], whenNone: string) =>
      isCurrent && setModels({ ids, message: ids.length > 0 ? '' : whenNone });
    api.fetchVideoCapabilities().then(
      (reply) => finish(availableGoogleOmniModelIds(reply), '服务端当前没有开放批量视频模型，请稍后再试。'),
      () => finish([], '无法读取视频模型状态，请稍后重试。'),
    );
    return () => {
      isCurrent = false;
    };
  }, [api, accessToken, enabled, shown]);
  return accessToken ? models : { ids: [], message: '请先登录后选择视频模型。' };
}
