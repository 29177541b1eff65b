import { useEffect, useState } from 'react';
import type { AppVersionInfo } from '../../api/calls/appVersion';
import { clientVersion } from '../../api/clientVersion';
import { shouldShowAppUpdate } from './appUpdate';

/** Checks once for a newer release, except on macOS. A failed check offers nothing. */
export function useAppUpdate(): { update: AppVersionInfo | null; dismissUpdate: () => void } {
  const [update, setUpdate] = useState<AppVersionInfo | null>(null);
  useEffect(() => {
    if (orvanta.macNativeControls) return;
    const check = () =>
      import('../../api/ApiClient')
        .then(({ publicApi }) => publicApi.checkAppVersion(clientVersion))
        .then((info) => shouldShowAppUpdate(info) && setUpdate(info))
        .catch(() => {});
    // Loading the service calls any earlier would delay the first paint.
    const waiting = requestIdleCallback(check, { timeout: 1000 });
    return () => cancelIdleCallback(waiting);
  }, []);
  return { update, dismissUpdate: () => setUpdate(null) };
}
