import { readFileSync } from 'node:fs';

/** The release version as users know it ("2.2.037"); without one, the plain version of the package. */
export function displayAppVersion(manifestPath: string, plainVersion: string): string {
  try {
    const { releaseVersion } = JSON.parse(readFileSync(manifestPath, 'utf8'));
    return typeof releaseVersion === 'string' && releaseVersion ? releaseVersion : plainVersion;
  } catch {
    return plainVersion;
  }
}
