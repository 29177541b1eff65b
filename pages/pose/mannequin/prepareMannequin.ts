import { UserRefusal } from '../../../contracts/errors/customerMessage';
import {
  assertMannequinPreparationReceipt,
  type MannequinConfirmationReceipt,
  type MannequinConfirmationRequest,
  type MannequinPreparationReceipt,
  type MannequinPreparationRequest,
  type MannequinPreparationStatus,
} from '../../../contracts/pose/mannequinReceipts';
import { asPlainObject } from '../../../contracts/values/records';
import type { ApiClient } from '../../api/ApiClient';
import { randomUuid } from '../../base/requestIds';
import { surroundings } from '../../base/surroundings';
import { wait } from '../../base/wait';
import { assertStillCurrent } from '../assertStillCurrent';
import type { MannequinPreparationController } from './createMannequinPreparationController';

export type MannequinApi = Pick<
  ApiClient,
  'preparePoseMannequin' | 'getPoseMannequinPreparation' | 'confirmPoseMannequin'
>;

/** The entry stays in the journal, and the recovery pass goes on following it. */
export class MannequinTimeoutError extends UserRefusal {
  constructor() {
    super('处理超时，结果将自动更新');
  }
}

export interface MannequinSteps {
  api: MannequinApi;
  controller: MannequinPreparationController;
  /** False cancels the work at its next step. */
  isCurrent(): boolean;
  onStatus?(status: MannequinPreparationStatus): void;
}

const POLL_INTERVAL_MS = 2_000;
/** Answers which prove that no preparation was started. */
const REFUSAL_STATUSES: readonly unknown[] = [400, 401, 402, 403, 404, 413, 422];

/** Journals and starts a preparation, and polls it until it is ready. */
export async function prepareMannequin(
  request: MannequinPreparationRequest,
  { api, controller, isCurrent, onStatus }: MannequinSteps,
): Promise<MannequinPreparationReceipt> {
  const { clientRequestId: id, referenceAssetId } = request;

  async function withinWindow<Result>(step: () => Promise<Result>): Promise<Result> {
    const remaining = controller.timeRemaining(id);
    if (remaining === null) return step();
    if (remaining === 0) throw new MannequinTimeoutError();
    const result = await new Promise<Result>((resolve, reject) => {
      const cancel = surroundings.after(remaining, () => reject(new MannequinTimeoutError()));
      step().then(resolve, reject).finally(cancel);
    });
    if (controller.isTimedOut(id)) throw new MannequinTimeoutError();
    return result;
  }

  async function fetchReceipt(call: () => Promise<unknown>): Promise<MannequinPreparationReceipt> {
    const reply = await withinWindow(call);
    assertMannequinPreparationReceipt(reply, id, referenceAssetId);
    controller.acceptPreparation(reply);
    return reply;
  }

  async function lookUpAfter(failure: unknown): Promise<MannequinPreparationReceipt> {
    if (failure instanceof MannequinTimeoutError) throw failure;
    const recovered = await withinWindow(() => controller.recover(id).catch(() => null));
    if (recovered?.preparation) return recovered.preparation;
    if (REFUSAL_STATUSES.includes(asPlainObject(failure).status)) controller.discardFailed(id);
    throw failure;
  }

  assertStillCurrent(isCurrent);
  controller.beginPreparation(id, referenceAssetId);
  let receipt = await fetchReceipt(() => api.preparePoseMannequin(request)).catch(lookUpAfter);
  for (;;) {
    assertStillCurrent(isCurrent);
    onStatus?.(receipt.status);
    if (receipt.status === 'ready') return receipt;
    if (receipt.status === 'failed') {
      controller.discardFailed(id);
      throw new UserRefusal('人偶准备失败，请从已上传原图重新操作');
    }
    await withinWindow(() => wait(POLL_INTERVAL_MS));
    assertStillCurrent(isCurrent);
    const { preparationId } = receipt;
    receipt = await fetchReceipt(() => api.getPoseMannequinPreparation(preparationId));
  }
}

/**
 * Sends a confirmation that the journal has recorded, and settles its entry. After a failure the entry is
 * `prepared` again when nothing can have been charged, and otherwise stays `confirming` to be looked up.
 */
export async function sendMannequinConfirmation(
  entryId: string,
  request: MannequinConfirmationRequest,
  {
    api,
    controller,
  }: { api: Pick<MannequinApi, 'confirmPoseMannequin'> } & Pick<MannequinSteps, 'controller'>,
): Promise<MannequinConfirmationReceipt> {
  try {
    const receipt = await api.confirmPoseMannequin(request);
    controller.complete(receipt);
    return receipt;
  } catch (error) {
    controller.rejectKnownNoCharge(entryId, error);
    throw error;
  }
}

/** Null when the preparation is ready but needs the user's explicit confirmation. */
export async function prepareAndConfirmMannequin(
  referenceAssetId: string,
  steps: MannequinSteps,
): Promise<MannequinConfirmationReceipt | null> {
  const clientRequestId = randomUuid();
  await prepareMannequin({ clientRequestId, referenceAssetId }, steps);
  assertStillCurrent(steps.isCurrent);
  const request = steps.controller.beginAutomaticConfirmation(clientRequestId, randomUuid());
  return request && sendMannequinConfirmation(clientRequestId, request, steps);
}
