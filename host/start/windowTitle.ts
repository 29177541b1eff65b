interface Manifest {
  version: string;
  releaseVersion?: unknown;
}

/** The release version ("2.2.037"), else the package version. */
function displayAppVersion({ version, releaseVersion }: Manifest): string {
  return typeof releaseVersion === 'string' && releaseVersion ? releaseVersion : version;
}

/** The label joins the name as it is: one form has a blank before it, the others none. */
export function windowTitle(clientEditionLabel: string, manifest: Manifest): string {
  return `Orvanta${clientEditionLabel} ${displayAppVersion(manifest)}`;
}
