import { asPlainObject, record } from '../../contracts/values/records';
import { surroundings } from '../base/surroundings';

export const ACCOUNT_QUOTA_CHANGED_EVENT = 'orvx-account-quota-changed';

const FAILURE_STATUS = /fail|refund|reject|cancel|error|失败|退款|拒绝|取消/i;

function isCharged({ status, charged_points, chargedPoints }: Record<string, unknown>): boolean {
  const points = Number(charged_points ?? chargedPoints ?? 0);
  return !FAILURE_STATUS.test(String(status ?? '')) && Number.isFinite(points) && points > 0;
}

/** Whether a reply reports a charge. Failed and refunded tasks may list points too, and don't count. */
export function isChargingReply(method: string, reply: unknown): boolean {
  const fields = record(reply);
  if (method.toUpperCase() !== 'POST' || !fields || FAILURE_STATUS.test(String(fields.status ?? '')))
    return false;
  return isCharged(fields) || isCharged(asPlainObject(fields.data));
}

/** Makes the workbench refresh the balance. */
export const announceQuotaChange = (): void =>
  void surroundings.events.dispatchEvent(new Event(ACCOUNT_QUOTA_CHANGED_EVENT));

export function notifyQuotaChange(method: string, reply: unknown): void {
  if (isChargingReply(method, reply)) announceQuotaChange();
}
