import { UserRefusal } from '../../../contracts/errors/customerMessage';

const TRANSFER_TIMEOUT_MS = 180_000;
/** The slowest connection that large files are uploaded over: 1 Mbit/s. */
const BYTES_PER_MS = 125;

export const transferLimitMs = (size: number, shortest = TRANSFER_TIMEOUT_MS): number =>
  shortest + Math.ceil(size / BYTES_PER_MS);

/** An upload that ran out of time. Repeating it would take as long again. */
export class TransferTimeout extends UserRefusal {
  constructor() {
    super('素材上传超时，请检查网络后重试', { reason: 'timeout' });
  }
}
