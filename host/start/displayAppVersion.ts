/** The release version as users know it ("2.2.037"); without one, the plain version of the package. */
export function displayAppVersion(manifest: { version: string; releaseVersion?: unknown }): string {
  const { version, releaseVersion } = manifest;
  return typeof releaseVersion === 'string' && releaseVersion ? releaseVersion : version;
}
