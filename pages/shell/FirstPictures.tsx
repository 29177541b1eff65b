import { useEffect, useState } from 'react';
import { HomeEntries } from './HomeEntries';
import { ReferenceVideos } from './ReferenceVideos';

const nowhere = () => {};

/** The pictures of the first page, out of sight: fetched while the user signs in, so that it appears whole. */
export function FirstPictures() {
  const [quiet, setQuiet] = useState(false);
  useEffect(() => {
    const waiting = requestIdleCallback(() => setQuiet(true));
    return () => cancelIdleCallback(waiting);
  }, []);
  return (
    quiet && (
      <div hidden>
        <HomeEntries onNavigate={nowhere} />
        <ReferenceVideos />
      </div>
    )
  );
}
