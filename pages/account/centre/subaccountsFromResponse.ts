import { contentFieldText, recordText } from '../../../contracts/values/fieldText';
import { pointsLabel, pointsValueText } from '../../../contracts/values/points';
import type { PlainRecord } from '../../../contracts/values/records';
import { objectRecordsFromPayload, standardDataRecord } from '../../api/taskReply';
import type { Tone } from '../../ui/Tone';
import { permissionSummary } from './permissionSummary';

/** One sub-account as its row shows it. */
export interface Subaccount {
  /** Empty when the service names none; such a row can't be changed. */
  id: string;
  key: string;
  name: string;
  login: string;
  permissionsText: string;
  /** For the edit field; empty without a limit. */
  totalLimitValue: string;
  totalLimitText: string;
  usedText: string;
  remainingText: string;
  status: { label: string; tone: Tone };
  inactive: boolean;
}

const STATUSES = new Map<string, Subaccount['status']>([
  ['active', { label: '正常', tone: 'success' }],
  ['disabled', { label: '已停用', tone: 'neutral' }],
  ['deleted', { label: '已删除', tone: 'neutral' }],
]);
const REMAINING_FIELDS = ['remaining_points', 'remainingPoints'];

const subaccountPointsText = (value: string, fallback = '-'): string =>
  pointsValueText(value) ? pointsLabel(value) : value || fallback;

function subaccountRemainingText(record: PlainRecord): string {
  const isUnlimited = REMAINING_FIELDS.some((field) => field in record && !contentFieldText(record[field]));
  return isUnlimited ? '不限制' : subaccountPointsText(recordText(record, REMAINING_FIELDS));
}

/** A deletion or disabling time overrides the status word. */
function statusWord(record: PlainRecord): string {
  if (recordText(record, ['deleted_at', 'deletedAt'])) return 'deleted';
  if (recordText(record, ['disabled_at', 'disabledAt'])) return 'disabled';
  return recordText(record, ['status']).toLowerCase();
}

function readSubaccount(record: PlainRecord, index: number): Subaccount {
  const id = recordText(record, ['id', 'user_id', 'userId']);
  const login = recordText(record, ['username', 'phone']);
  const totalLimit = recordText(record, ['total_point_limit', 'totalPointLimit']);
  const status = statusWord(record);
  return {
    id,
    key: id || login || `row-${index}`,
    name: recordText(record, ['name', 'display_name', 'username', 'phone'], '未命名子账号'),
    login: login || '未返回登录名',
    permissionsText: permissionSummary(
      'workspace_permissions' in record ? record.workspace_permissions : record.permissions,
    ),
    totalLimitValue: totalLimit,
    totalLimitText: subaccountPointsText(totalLimit, '不限制'),
    usedText: subaccountPointsText(recordText(record, ['used_points', 'usedPoints'])),
    remainingText: subaccountRemainingText(record),
    status: STATUSES.get(status) ?? { label: '状态待确认', tone: 'warning' },
    inactive: /delete|disable|^inactive$/.test(status),
  };
}

export function subaccountsFromResponse(reply: unknown): Subaccount[] {
  const data = standardDataRecord(reply);
  const source = Array.isArray(data) ? data : reply;
  return objectRecordsFromPayload(source, ['items', 'records', 'list', 'rows']).map(readSubaccount);
}
