/*
 * Describes the two steps that turn a reference photo into a mannequin condition, and checks the
 * service's replies to them. A preparation yields an id, which the confirmation request then names
 * to obtain the condition receipt. Both assertions compare the reply with the ids the caller sent,
 * so an answer to another request is refused, and they narrow the unknown reply to its receipt
 * type without copying it.
 */
import { UserRefusal } from '../errors/customerMessage';
import { asPlainObject } from '../values/records';
import { isMannequinCondition, type MannequinCondition } from './poseAssets';

export const MANNEQUIN_REQUEST_ID_PATTERN =
  /^[0-9a-f]{8}-[0-9a-f]{4}-[1-8][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;

/**
 * The type below is derived from this list, so the runtime check and the type stay in step.
 */
const PREPARATION_STATUSES = ['queued', 'processing', 'ready', 'failed', 'unknown'] as const;
export type MannequinPreparationStatus = (typeof PREPARATION_STATUSES)[number];

export interface MannequinPreparationRequest {
  clientRequestId: string;
  referenceAssetId: string;
}

export interface MannequinConfirmationRequest {
  clientRequestId: string;
  preparationId: string;
}

export interface MannequinPreparationReceipt extends MannequinPreparationRequest, MannequinCondition {
  preparationId: string;
  status: MannequinPreparationStatus;
  /**
   * Preparation is free, and a reply with any other amount is refused.
   */
  chargedPoints: '0.00';
  /**
   * Must be present once the status is ready; other statuses may lack it.
   */
  conditionAssetId?: string;
}

export interface MannequinConfirmationReceipt extends MannequinConfirmationRequest, MannequinCondition {
  conditionReceiptId: string;
  referenceAssetId: string;
  status: 'ready';
  conditionAssetId: string;
  /** The service answered from an earlier result, which is free. */
  cached: boolean;
  /**
   * Amounts are compared as text, so "0.3" does not pass for "0.30".
   */
  chargedPoints: string;
}

const startsWith = (value: unknown, prefix: string) => typeof value === 'string' && value.startsWith(prefix);

/**
 * A failed or unknown status still passes, because the receipt itself is well formed; callers must
 * look at the status before going on.
 */
export function assertMannequinPreparationReceipt(
  reply: unknown,
  clientRequestId: string,
  referenceAssetId: string,
): asserts reply is MannequinPreparationReceipt {
  const receipt = asPlainObject(reply);
  const isValid =
    isMannequinCondition(receipt) &&
    PREPARATION_STATUSES.some((status) => status === receipt.status) &&
    startsWith(receipt.preparationId, 'pmp_') &&
    receipt.clientRequestId === clientRequestId &&
    receipt.referenceAssetId === referenceAssetId &&
    receipt.chargedPoints === '0.00' &&
    (receipt.status !== 'ready' || Boolean(receipt.conditionAssetId));
  if (!isValid) throw new UserRefusal('人偶准备回执无效');
}

/**
 * The confirmation request carries no reference asset, so the caller passes the one used for the
 * preparation to tie both steps to the same photo.
 */
export function assertMannequinConfirmationReceipt(
  reply: unknown,
  confirmationRequestId: string,
  preparationId: string,
  referenceAssetId: string,
): asserts reply is MannequinConfirmationReceipt {
  const receipt = asPlainObject(reply);
  // A cached result must cost nothing, while a fresh one may cost any of three amounts. A truthy
  // value that is not a boolean picks the first list but is refused below.
  const charges: unknown[] = receipt.cached ? ['0.00'] : ['0.00', '0.30', '0.50'];
  const isValid =
    isMannequinCondition(receipt) &&
    receipt.status === 'ready' &&
    receipt.clientRequestId === confirmationRequestId &&
    receipt.preparationId === preparationId &&
    receipt.referenceAssetId === referenceAssetId &&
    startsWith(receipt.conditionReceiptId, 'pm_') &&
    Boolean(receipt.conditionAssetId) &&
    typeof receipt.cached === 'boolean' &&
    charges.includes(receipt.chargedPoints);
  if (!isValid) throw new UserRefusal('人偶确认回执无效');
}
