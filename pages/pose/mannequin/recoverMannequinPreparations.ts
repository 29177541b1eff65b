import type { MannequinConfirmationReceipt } from '../../../contracts/pose/mannequinReceipts';
import { randomUuid } from '../../base/requestIds';
import type { MannequinPreparationController } from './createMannequinPreparationController';
import { type MannequinPreparation, posePreparationPhase } from './MannequinPreparation';
import { type MannequinApi, sendMannequinConfirmation } from './prepareMannequin';

type Outcome =
  | { state: 'receipt'; receipt: MannequinConfirmationReceipt }
  | { state: 'error'; error: unknown }
  | { state: 'failed' | 'ready' | 'pending' };

export type MannequinRecoveryItem = Outcome & { clientRequestId: string; referenceAssetId: string };

export interface MannequinRecoverySummary {
  items: MannequinRecoveryItem[];
  /** Items in the states `failed` and `error`. */
  failedCount: number;
  receiptCount: number;
  /** The pass stopped because the account changed. */
  interrupted: boolean;
}

interface RecoveryOptions {
  isCurrent(): boolean;
  /** Confirms ready preparations inside their window. Without it the pass only reads. */
  confirm?: MannequinApi['confirmPoseMannequin'];
  /** False skips the entry in this pass. */
  admit?(entry: MannequinPreparation): boolean;
  onItem?(item: MannequinRecoveryItem): void;
}

/** One pass over the journal. */
export async function recoverMannequinPreparations(
  controller: MannequinPreparationController,
  { isCurrent, confirm, admit = () => true, onItem }: RecoveryOptions,
): Promise<MannequinRecoverySummary> {
  const current = (id: string) => controller.readAll().find((entry) => entry.clientRequestId === id);

  async function recover(id: string): Promise<Outcome> {
    const { receipt, preparation } = (await controller.recover(id)) ?? {};
    if (receipt) return { state: 'receipt', receipt };
    if (preparation?.status === 'failed') {
      controller.discardFailed(id);
      return { state: 'failed' };
    }
    const entry = current(id);
    if (!entry || posePreparationPhase(entry) !== 'ready') return { state: 'pending' };
    if (!confirm || !isCurrent() || controller.timeRemaining(id) === null) return { state: 'ready' };
    const request = controller.beginAutomaticConfirmation(id, randomUuid());
    if (!request) return { state: 'ready' };
    const api = { confirmPoseMannequin: confirm };
    return { state: 'receipt', receipt: await sendMannequinConfirmation(id, request, { api, controller }) };
  }

  const items: MannequinRecoveryItem[] = [];
  for (const { clientRequestId, referenceAssetId } of controller.readAll()) {
    if (!isCurrent()) break;
    const entry = current(clientRequestId);
    if (!entry || !admit(entry)) continue;
    const outcome = await recover(clientRequestId).catch((error): Outcome => ({ state: 'error', error }));
    if (!isCurrent()) break;
    const item = { clientRequestId, referenceAssetId, ...outcome };
    items.push(item);
    onItem?.(item);
  }
  return {
    items,
    failedCount: items.filter(({ state }) => state === 'failed' || state === 'error').length,
    receiptCount: items.filter(({ state }) => state === 'receipt').length,
    interrupted: !isCurrent(),
  };
}
