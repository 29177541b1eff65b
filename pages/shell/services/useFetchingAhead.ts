import { useEffect } from 'react';
import { fetchFeaturePictures } from '../features/FeaturePicture';
import { fetchScreens } from '../screens/screen';
import type { SignedInService } from './SignedInService';

/** Once the first page stands, so that whatever is opened next is there at once. */
export const useFetchingAhead: SignedInService = () => {
  useEffect(() => {
    const fetch = () => {
      fetchFeaturePictures();
      fetchScreens().catch(() => {});
    };
    // A busy computer, which needs it most, may never be idle.
    const waiting = requestIdleCallback(fetch, { timeout: 2000 });
    return () => cancelIdleCallback(waiting);
  }, []);
};
