import { UserRefusal } from '../../../contracts/errors/customerMessage';

/** An upload that ran out of time. Repeating it would take as long again. */
export class TransferTimeout extends UserRefusal {
  constructor() {
    super('素材上传超时，请检查网络后重试', { reason: 'timeout' });
  }
}
