import { expect, test } from 'vitest';
import type { AgentAccessFeature } from './accessCapabilities';
import { validateGrantRequest } from './validateGrantRequest';

const cloud: AgentAccessFeature = {
  key: 'cloud',
  name: '',
  enabled: true,
  business_modes: ['domestic'],
  operations: ['generate'],
  execution_location: 'cloud',
  reason: null,
};
const features: AgentAccessFeature[] = [
  cloud,
  { ...cloud, key: 'local', execution_location: 'local' },
  { ...cloud, key: 'off', enabled: false },
];
const input = {
  name: '𠮷'.repeat(80),
  scopes: ['cloud'],
  business_modes: ['domestic'],
  max_total_points: '0.01',
  expires_days: 7,
};

test('a connection to cloud features names neither the device nor its folders', () => {
  expect(
    validateGrantRequest(
      { ...input, device_id: 'd', directory_grant_ids: ['a'], budget_limits: {} },
      features,
    ),
  ).toEqual(input);
});

test.each([
  [{ name: ' ' }, '连接名称'],
  [{ max_total_points: '0' }, '有效的点数预算'],
  [{ max_total_points: '1.234' }, '有效的点数预算'],
  [{ expires_days: 90 }, '1–30 天'],
  [{ scopes: ['off'] }, '尚未接通'],
  [{ business_modes: ['domestic', 'cross'] }, '分别创建'],
  [{ scopes: ['local'] }, '连接当前设备'],
  [{ budget_limits: { image: '00.5' } }, '分类点数预算'],
])('%o is refused', (change, message) => {
  expect(() => validateGrantRequest({ ...input, ...change }, features, 30)).toThrow(message);
});
