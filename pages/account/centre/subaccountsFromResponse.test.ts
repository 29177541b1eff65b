import { expect, test } from 'vitest';
import { parsePointLimit } from './parsePointLimit';
import { permissionSummary } from './permissionSummary';
import { subaccountsFromResponse } from './subaccountsFromResponse';

test.each([
  [{}, { id: '', name: '未命名子账号', totalLimitText: '不限制', remainingText: '-', inactive: false }],
  [
    { id: 0, remaining_points: null },
    { id: '0', remainingText: '不限制' },
  ],
  [
    { remainingPoints: '12.50', usedPoints: 0 },
    { remainingText: '12.5 点', usedText: '0 点' },
  ],
  [
    { status: 'Active', disabledAt: '2025-01-31' },
    { status: { label: '已停用' }, inactive: true },
  ],
  [{ status: 'INACTIVE' }, { status: { label: '状态待确认' }, inactive: true }],
  [{ workspace_permissions: [], permissions: ['*'] }, { permissionsText: '未设置权限' }],
])('reads the sub-account %o in every form of the reply', (record, row) => {
  for (const reply of [[record], { data: [record] }, { data: { rows: [record] } }, { items: [record] }]) {
    expect(subaccountsFromResponse(reply)).toMatchObject([row]);
  }
});

test.each([
  [undefined, '权限暂未获取'],
  ['video', '权限待确认'],
  [['poster', 'multi_image'], '图片生成'],
  [['*', 'video'], '全部权限'],
  [['*', 'constructor'], '全部权限 / 权限待确认'],
  [[7, 'video'], '视频生成 / 权限待确认'],
])('summarises the permissions %o', (permissions, text) => expect(permissionSummary(permissions)).toBe(text));

test('only a blank limit means no limit', () => {
  expect(['  ', '0', '10.5', '１０．５'].map((text) => parsePointLimit(text, '总额度'))).toEqual([
    null,
    0,
    10.5,
    10.5,
  ]);
  for (const text of ['10.555', '-1', '1e3', '十', '9'.repeat(400)]) {
    expect(() => parsePointLimit(text, '总额度')).toThrow('总额度必须是大于等于 0 的数字');
  }
});
