// These rules check only the text. The host checks whether a name resolves to a private address when it connects.

/** An http or https address with a host, parsed; null for anything else. */
export function parseWebAddress(value: unknown): URL | null {
  if (typeof value !== 'string') return null;
  try {
    const url = new URL(value);
    const isWeb = url.protocol === 'http:' || url.protocol === 'https:';
    return isWeb && url.hostname !== '' ? url : null;
  } catch {
    return null;
  }
}

export const hasLogin = (url: URL): boolean => url.username !== '' || url.password !== '';

/** The parser silently drops or rewrites blanks and backslashes, so an address that is sent on must hold none. */
export const hasBlankOrBackslash = (text: string): boolean => /[\s\\]/.test(text);

export const hasHttpScheme = (text: string): boolean => /^https?:\/\//i.test(text);

/** The http(s) addresses of a text or a list, unchanged and in order. */
export function httpUrlList(value: unknown): string[] {
  const entries: unknown[] = Array.isArray(value) ? value : [value];
  return entries.filter((entry) => typeof entry === 'string' && hasHttpScheme(entry)) as string[];
}

export const isHttpUrlWithHost = (value: unknown): boolean => parseWebAddress(value) !== null;

/** The value itself when it is an http(s) address without login, else the empty text. */
export function safeHttpUrl(value: unknown): string {
  const url = parseWebAddress(value);
  return url && !hasLogin(url) ? (value as string) : '';
}

/** The address in the parser's normal form when it is https without login; null for anything else. */
export function safeHttpsUrl(value: unknown): string | null {
  if (typeof value !== 'string') return null;
  const text = value.trim();
  if (!/^https:\/\//i.test(text) || hasBlankOrBackslash(text)) return null;
  const url = parseWebAddress(text);
  return url && !hasLogin(url) ? url.href : null;
}

const PRIVATE_HOST =
  /^localhost$|\.(?:local|internal)$|^\[|^(?:0|10|127)\.\d+\.\d+\.\d+$|^(?:169\.254|192\.168|172\.(?:1[6-9]|2\d|3[01]))\.\d+\.\d+$/;

/** The value itself when it is https, without login, and its host is plainly not this computer or its network. */
export function safePublicHttpsUrl(value: unknown): string | null {
  const url = parseWebAddress(value);
  if (url?.protocol !== 'https:' || hasLogin(url)) return null;
  return PRIVATE_HOST.test(withoutTrailingDot(url.hostname)) ? null : (value as string);
}

/** Stricter than `safePublicHttpsUrl`: for media that the service itself has to fetch. */
export function isPublicHttpUrl(text: string): boolean {
  if (hasBlankOrBackslash(text)) return false;
  const url = parseWebAddress(text);
  return url !== null && !hasLogin(url) && isPublicHostName(url.hostname);
}

/** Whether an address names this computer or a private network, apart from the service that the user has configured. */
export function isForeignPrivateUrl(text: string, serviceAddress: string): boolean {
  const url = parseWebAddress(text);
  return (
    url !== null && !isPublicHostName(url.hostname) && url.origin !== parseWebAddress(serviceAddress)?.origin
  );
}

/** Takes a host name as the address parser gives it: lower case, IPv4 in decimal, IPv6 in brackets. */
export function isPublicHostName(hostName: string): boolean {
  const name = withoutTrailingDot(hostName.toLowerCase());
  if (name.startsWith('[')) return /^\[[23][0-9a-f]{3}:/.test(name) && !name.startsWith('[2001:db8:');
  const labels = name.split('.');
  if (labels.length < 2 || /^(?:localhost|local|internal)$/.test(labels.at(-1) ?? '')) return false;
  return /^\d+\.\d+\.\d+\.\d+$/.test(name) ? isPublicIpv4(labels.map(Number)) : true;
}

function isPublicIpv4([a = 0, b = 0, c = 0]: number[]): boolean {
  if (a === 0 || a === 10 || a === 127 || a >= 224) return false;
  if (a === 100) return b < 64 || b > 127;
  if (a === 169) return b !== 254;
  if (a === 172) return b < 16 || b > 31;
  if (a === 192) return b !== 168 && b !== 0;
  if (a === 198) return b !== 18 && b !== 19 && !(b === 51 && c === 100);
  return !(a === 203 && b === 0 && c === 113);
}

const withoutTrailingDot = (hostName: string): string => hostName.replace(/\.$/, '');
