/*
 * Pins where the address helpers disagree about the same text. One table runs each address through
 * four checks that differ in strictness and in what they return; the later tests cover the normal
 * form, lists, and private addresses judged against the configured service.
 */
import { expect, test } from 'vitest';
import {
  httpUrlList,
  isForeignPrivateUrl,
  isPublicHttpUrl,
  safeHttpsUrl,
  safeHttpUrl,
  safePublicHttpsUrl,
} from './addresses';

test.each([
  // address, safeHttpUrl, safeHttpsUrl, safePublicHttpsUrl, isPublicHttpUrl
  ['https://cdn.example.com/a.png', true, true, true, true],
  ['http://cdn.example.com/a.png', true, false, false, true],
  ['https://user@cdn.example.com/a.png', false, false, false, false],
  ['https://cdn.example.com/a b.png', true, false, true, false],
  ['https:\\\\cdn.example.com\\a.png', true, false, true, false],
  ['https://127.0.0.1/a', true, true, false, false],
  ['https://2130706433/a', true, true, false, false],
  ['https://localhost./a', true, true, false, false],
  ['https://172.31.0.1/a', true, true, false, false],
  ['https://172.32.0.1/a', true, true, true, true],
  ['https://100.64.0.1/a', true, true, true, false],
  ['https://192.0.2.1/a', true, true, true, false],
  ['https://nas.local/a', true, true, false, false],
  ['https://[::1]/a', true, true, false, false],
  ['https://[2606:4700::1111]/a', true, true, false, true],
  ['https://[2001:db8::1]/a', true, true, false, false],
  ['ftp://cdn.example.com/a', false, false, false, false],
  ['https://', false, false, false, false],
  ['', false, false, false, false],
])('%s', (address, http, https, publicHttps, publicHttp) => {
  expect(safeHttpUrl(address)).toBe(http ? address : '');
  expect(safeHttpsUrl(address) !== null).toBe(https);
  expect(safePublicHttpsUrl(address)).toBe(publicHttps ? address : null);
  expect(isPublicHttpUrl(address)).toBe(publicHttp);
});

test('safeHttpsUrl gives the normal form', () => {
  // Trimming comes before the check for blanks, so outer blanks pass where inner ones are refused.
  expect(safeHttpsUrl(' HTTPS://CDN.Example.com:443/a ')).toBe('https://cdn.example.com/a');
});

test('httpUrlList keeps http(s) texts of a list or a single text', () => {
  expect(httpUrlList(['HTTP://a.cn/1', 'file:///c/1.png', 7, null, 'data:,x', 'https://a.cn/2'])).toEqual([
    'HTTP://a.cn/1',
    'https://a.cn/2',
  ]);
  expect(httpUrlList('https://a.cn/1')).toEqual(['https://a.cn/1']);
  expect(httpUrlList({ url: 'https://a.cn/1' })).toEqual([]);
});

test.each([
  ['http://127.0.0.1:8080/a.png', true],
  ['http://nas/a.png', true],
  ['http://192.168.1.5/a.png', true],
  ['http://192.168.1.5:9000/a.png', false],
  ['https://10.example.com/a.png', false],
  ['data:,x', false],
])('%s is private and not the service: %s', (address, expected) => {
  expect(isForeignPrivateUrl(address, 'http://192.168.1.5:9000/api')).toBe(expected);
});
