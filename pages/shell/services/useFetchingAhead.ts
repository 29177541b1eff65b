import { useEffect } from 'react';
import { fetchFeaturePictures } from '../features/FeaturePicture';
import { fetchScreens } from '../screens/screen';
import type { SignedInService } from './SignedInService';

/** Prefetches the other pages after the first has rendered. */
export const useFetchingAhead: SignedInService = () => {
  useEffect(() => {
    const fetch = () => {
      fetchFeaturePictures();
      fetchScreens().catch(() => {});
    };
    // The timeout covers a busy computer that is never idle.
    const waiting = requestIdleCallback(fetch, { timeout: 2000 });
    return () => cancelIdleCallback(waiting);
  }, []);
};
