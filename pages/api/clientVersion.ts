import { releaseVersion } from '../../package.json';

/** As the service knows releases and as users see them. */
export const clientVersion: string = releaseVersion;
