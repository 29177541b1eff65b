import { UserRefusal } from '../../../contracts/errors/customerMessage';

/** Non-empty, without whitespace or control characters. */
export const isToken = (value: unknown, maxLength: number): value is string =>
  typeof value === 'string' && value.length <= maxLength && /^[^\s\p{Cc}]+$/u.test(value);

export function parseConnectionUrl(address: unknown): URL {
  if (typeof address !== 'string' || !URL.canParse(address)) throw new UserRefusal('连接地址无效');
  const url = new URL(address);
  if (url.protocol !== 'https:' || url.username || url.password || url.search || url.hash)
    throw new UserRefusal('连接地址须为不含凭据的 HTTPS 地址');
  return url;
}

/** The text that the user pastes into an assistant. It holds the secret, so it goes to the clipboard only. */
export function buildMcpClientConfig(address: unknown, secret: unknown): string {
  const url = parseConnectionUrl(address).href;
  if (!isToken(secret, 512)) throw new UserRefusal('连接凭据无效');
  return JSON.stringify(
    { mcpServers: { orvanta: { url, headers: { Authorization: `Bearer ${secret}` } } } },
    null,
    2,
  );
}
