import { useEffect, useState } from 'react';
import { errorText, UserRefusal } from '../../../contracts/errors/customerMessage';
import { availableGoogleOmniModelIds } from '../../../contracts/video/videoCapabilities';
import type { ApiClient } from '../../api/ApiClient';
import { retryWhile } from '../../base/retryWhile';
import { useShown } from '../../base/shown';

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
    let isCurrent = true;
    async function read(): Promise<void> {
      const reply = await api.fetchVideoCapabilities().catch(() => {
        throw new UserRefusal('无法读取视频模型状态，请稍后重试。');
      });
      const ids = availableGoogleOmniModelIds(reply);
      if (ids.length === 0) throw new UserRefusal('服务端当前没有开放批量视频模型，请稍后再试。');
      if (isCurrent) setModels({ ids, message: '' });
    }
    void retryWhile(
      () => isCurrent,
      read,
      (error) => setModels({ ids: [], message: errorText(error) }),
    );
    return () => {
      isCurrent = false;
    };
  }, [api, accessToken, enabled, shown]);
  return accessToken ? models : { ids: [], message: '请先登录后选择视频模型。' };
}
