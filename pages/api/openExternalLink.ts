import { UserRefusal } from '../../contracts/errors/customerMessage';
import { API_BASE_URL } from './transport/pageRoute';

/** The whole address of a link, which may be relative to the service; empty when there is none. */
export function normalizeExternalUrl(link: string, base = API_BASE_URL): string {
  const address = link.trim();
  if (!address) return '';
  return URL.parse(address)?.href ?? URL.parse(address, base)?.href ?? '';
}

/** Opens a link in the system's browser. */
export async function openExternalLink(link: string, base = API_BASE_URL): Promise<void> {
  const address = normalizeExternalUrl(link, base);
  if (!address) throw new UserRefusal('链接地址无效');
  if (globalThis.orvanta) await orvanta.openExternal(address);
  else globalThis.open(address, '_blank', 'noopener,noreferrer');
}

/** Opens one of the service's account pages; blank parameters are left out. */
export async function openAccountPage(path: string, parameters: Record<string, string> = {}): Promise<void> {
  const page = URL.parse(path, API_BASE_URL);
  if (!page) throw new UserRefusal('链接地址无效');
  for (const [name, value] of Object.entries(parameters)) {
    if (value.trim()) page.searchParams.set(name, value.trim());
  }
  return openExternalLink(page.href);
}
