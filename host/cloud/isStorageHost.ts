import type { Cloud } from './openCloud';

/** Bucket and region, in front of the storage domain. */
const BUCKET_AND_REGION = /^[a-z0-9][a-z0-9-]{1,61}[a-z0-9]\.oss-[a-z]{2}-[a-z0-9-]+$/;

/** A bucket of the service's object storage. Without the setting, only a development start's service counts. */
export function isStorageHost(
  hostname: string,
  { storageDomain, developmentHost }: Pick<Cloud, 'storageDomain' | 'developmentHost'>,
): boolean {
  if (hostname === developmentHost) return true;
  const suffix = `.${storageDomain}`;
  return (
    Boolean(storageDomain) &&
    hostname.endsWith(suffix) &&
    BUCKET_AND_REGION.test(hostname.slice(0, -suffix.length))
  );
}
