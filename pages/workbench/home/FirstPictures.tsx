import { HomeEntries } from './HomeEntries';
import { ReferenceVideos } from './ReferenceVideos';

const nowhere = () => {};

/** Preloads the home page's pictures while the user signs in. */
export const FirstPictures = () => (
  <div hidden>
    <HomeEntries onNavigate={nowhere} />
    <ReferenceVideos />
  </div>
);
