import { useEffect, useState } from 'react';
import { onPictureRetry } from './pictureRetries';

/** The address that could not be shown, empty without one. It is forgotten when it may be back. */
export function useBrokenPicture() {
  const [broken, setBroken] = useState('');
  useEffect(() => (broken ? onPictureRetry(() => setBroken('')) : undefined), [broken]);
  return [broken, setBroken] as const;
}
