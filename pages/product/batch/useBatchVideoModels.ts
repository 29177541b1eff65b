import { useEffect, useState } from 'react';
import { availableGoogleOmniModelIds } from '../../../contracts/video/videoCapabilities';
import type { ApiClient } from '../../api/ApiClient';
import { pauseAfterFailures } from '../../base/createPollBackoff';
import { useShown } from '../../base/shown';
import { surroundings } from '../../base/surroundings';

export interface BatchVideoModels {
  ids: readonly string[];
  /** Why there is no model; empty when there is one. */
  message: string;
}

const reading: BatchVideoModels = { ids: [], message: '正在读取视频模型状态…' };

/** Read again each time the page is shown, and until there is a model, so that one failed request blocks nobody. */
export function useBatchVideoModels(api: ApiClient, accessToken: string, enabled: boolean): BatchVideoModels {
  const shown = useShown();
  const [models, setModels] = useState(reading);
  useEffect(() => {
    if (!enabled || !shown || !accessToken) return;
    let callOff = () => {};
    let isCurrent = true;
    async function read(refusals: number): Promise<void> {
      const answer = await api.fetchVideoCapabilities().then(
        (reply): BatchVideoModels => {
          const ids = availableGoogleOmniModelIds(reply);
          return { ids, message: ids.length > 0 ? '' : '服务端当前没有开放批量视频模型，请稍后再试。' };
        },
        () => ({ ids: [], message: '无法读取视频模型状态，请稍后重试。' }),
      );
      if (!isCurrent) return;
      setModels(answer);
      if (answer.message)
        callOff = surroundings.after(pauseAfterFailures(refusals), () => read(refusals + 1));
    }
    void read(1);
    return () => {
      isCurrent = false;
      callOff();
    };
  }, [api, accessToken, enabled, shown]);
  return accessToken ? models : { ids: [], message: '请先登录后选择视频模型。' };
}
