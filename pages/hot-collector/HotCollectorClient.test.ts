import { afterEach, expect, test, vi } from 'vitest';
import { HotCollectorClient } from './HotCollectorClient';

afterEach(() => void vi.unstubAllGlobals());

const client = new HotCollectorClient({ accessToken: 'login', baseUrl: 'https://api.test//' });

test('plugin tokens are listed, created and revoked, and only the creation exposes a full token', async () => {
  const replies = [
    {
      data: {
        tokens: [
          { tokenId: 7, remark: '公司', prefix: 'hc_1', state: 'revoked' },
          { token: 'abcdefghijk' },
          {},
        ],
      },
    },
    { code: 0, data: { id: 'a/b', plainToken: '0123456789' } },
    {},
  ];
  const calls: unknown[] = [];
  vi.stubGlobal('orvanta', {
    async apiRequest({ method, url, body }: Record<string, string>) {
      calls.push([method, url?.replace('https://api.test/client/hot-collector', ''), body]);
      return { ok: true, status: 200, body: JSON.stringify(replies.shift()) };
    },
  });

  expect(await client.listPluginTokens()).toMatchObject([
    { id: '7', name: '公司', tokenPrefix: 'hc_1', status: 'revoked' },
    { id: 'token-2', name: '授权码 2', tokenPrefix: 'abcdefgh...', status: 'active' },
    { tokenPrefix: '-' },
  ]);
  const { token, record } = await client.createPluginToken('家里');
  expect([token, record.tokenPrefix]).toEqual(['0123456789', '01234567...']);
  await client.revokePluginToken(record.id);
  expect(calls).toEqual([
    ['GET', '/plugin-tokens', undefined],
    ['POST', '/plugin-tokens', '{"name":"家里"}'],
    ['DELETE', '/plugin-tokens/a%2Fb', undefined],
  ]);
});

test('the export address has the filter, no paging, and the format last', () => {
  expect(client.exportUrl({ timeRange: '7d', keyword: 'a b', page: 3 }, 'xlsx')).toBe(
    'https://api.test/client/hot-products/export?time_range=7d&keyword=a+b&q=a+b&format=xlsx',
  );
  expect(client.exportHeaders()).toEqual({ Authorization: 'Bearer login' });
});
