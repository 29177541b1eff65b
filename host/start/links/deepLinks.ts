/** Scheme of the links with which web pages call the client. */
export const orvxProtocol = 'orvx';

export function protocolUrlFromArgv(argv: readonly unknown[]): string {
  // The comparison is case-sensitive and the first match wins; arguments that aren't strings are
  // passed over.
  const link = argv.find(
    (argument) => typeof argument === 'string' && argument.startsWith(`${orvxProtocol}://`),
  );
  return typeof link === 'string' ? link : '';
}

/** `orvx://account/register-success?phone=…` */
export function registerSuccessFromUrl(link: string): { phone: string } | null {
  const url = parse(link, 'account', '/register-success');
  const phone = query(url, 'phone');
  return phone ? { phone } : null;
}

/** `orvx://account/password-success?scene=…&phone=…` */
export function passwordSuccessFromUrl(link: string): { scene: string; phone: string } | null {
  const url = parse(link, 'account', '/password-success');
  // The scene is required, but a missing phone becomes an empty string and the link still counts.
  const scene = query(url, 'scene');
  return scene ? { scene, phone: query(url, 'phone') } : null;
}

/** `orvx://navigate?page=…`, with any path. */
export function navigatePageFromUrl(link: string): { page: string } | null {
  const page = query(parse(link, 'navigate'), 'page');
  return page ? { page } : null;
}

function parse(link: string, host: string, path?: string): URL | null {
  // `new URL` throws on malformed text, so this check turns such a link into null.
  if (!URL.canParse(link)) return null;
  const url = new URL(link);
  // Host and path must match exactly, so a trailing slash is refused; leaving out `path` accepts
  // any.
  const matches =
    url.protocol === `${orvxProtocol}:` && url.host === host && (path === undefined || url.pathname === path);
  return matches ? url : null;
}

/**
 * A null URL, an absent parameter and a blank one all give an empty string, which callers treat as
 * missing.
 */
function query(url: URL | null, name: string): string {
  return url?.searchParams.get(name)?.trim() ?? '';
}
