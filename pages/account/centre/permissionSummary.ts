import { pageLabel, workPage } from '../../../contracts/values/workNames';

/** The features that a main account can grant. */
export const subaccountPermissionOptions = [
  { value: 'product_main', label: '四图生成' },
  { value: 'white_bg', label: '白底图' },
  { value: 'buyer_show', label: '买家秀生成' },
  { value: 'video', label: '视频生成' },
  { value: 'batch', label: '批量任务' },
  { value: 'history', label: '历史结果' },
  { value: 'templates', label: '模板库' },
];

function labelOf(permission: unknown): string | undefined {
  const page = workPage([String(permission)]);
  const option = subaccountPermissionOptions.find(({ value }) => value === permission);
  return option?.label ?? (page && pageLabel(page, 'domestic'));
}

const UNKNOWN = '权限待确认';

export function permissionSummary(permissions: unknown): string {
  if (permissions === undefined || permissions === null) return '权限暂未获取';
  if (!Array.isArray(permissions)) return UNKNOWN;
  if (permissions.length === 0) return '未设置权限';
  const labels = permissions.includes('*') ? ['全部权限'] : permissions.flatMap((key) => labelOf(key) ?? []);
  if (permissions.some((key) => key !== '*' && !labelOf(key))) labels.push(UNKNOWN);
  return [...new Set(labels)].join(' / ');
}
