import { useEffect } from 'react';
import { fetchFeaturePictures } from '../features/FeaturePicture';
import type { SignedInService } from './SignedInService';

/** Fetches the overview's pictures once the first page is shown, so that the overview opens whole. */
export const useFetchingAhead: SignedInService = () => {
  useEffect(() => {
    // A busy computer, which needs it most, may never be idle.
    const waiting = requestIdleCallback(fetchFeaturePictures, { timeout: 2000 });
    return () => cancelIdleCallback(waiting);
  }, []);
};
