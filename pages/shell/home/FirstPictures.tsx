import { HomeEntries } from './HomeEntries';
import { ReferenceVideos } from './ReferenceVideos';

const nowhere = () => {};

/** The pictures of the first page, out of sight: fetched while the user signs in, so that it appears whole. */
export const FirstPictures = () => (
  <div hidden>
    <HomeEntries onNavigate={nowhere} />
    <ReferenceVideos />
  </div>
);
