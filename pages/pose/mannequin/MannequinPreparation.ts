import type { MannequinPreparationStatus } from '../../../contracts/pose/mannequinReceipts';

/** A preparation is waited for, and confirmed automatically, only this long after it began. */
export const MANNEQUIN_PREPARATION_WINDOW_MS = 15 * 60_000;

/** Said where pose photos are uploaded. */
export const OWN_POSE_PRICE = '上传后自动确认，每张预计扣 0.30 点，以服务端回执为准';

/** The journal entry of one photo's conversion. Preparing is free; confirming may charge. */
export interface MannequinPreparation {
  clientRequestId: string;
  referenceAssetId: string;
  phase: 'preparing' | 'prepared' | 'confirming';
  startedAt?: number;
  autoConfirm?: boolean;
  preparationId?: string;
  preparationStatus?: MannequinPreparationStatus;
  confirmationRequestId?: string;
  /** When the confirmation was sent. */
  confirmingSince?: number;
}

export type PosePreparationPhase = 'confirming' | 'ready' | 'processing' | 'failed' | 'unknown';

export function posePreparationPhase({
  phase,
  preparationStatus,
}: MannequinPreparation): PosePreparationPhase {
  if (phase === 'confirming') return 'confirming';
  if (phase === 'prepared' && preparationStatus === 'ready') return 'ready';
  if (preparationStatus === 'queued' || preparationStatus === 'processing') return 'processing';
  return preparationStatus === 'failed' ? 'failed' : 'unknown';
}

const PHASE_LABELS: Record<PosePreparationPhase, string> = {
  processing: '转换中',
  ready: '可确认入库',
  confirming: '正在核对入库结果',
  failed: '转换未完成',
  unknown: '转换结果待核查',
};

export const posePreparationLabel = (phase: PosePreparationPhase | undefined): string =>
  phase ? PHASE_LABELS[phase] : '原图已上传';
