import { failureMessage, withoutFullStop } from '../../../contracts/errors/failureMessage';
import { wasNeverSent } from '../../../contracts/errors/unknownOutcome';
import { recordText } from '../../../contracts/values/fieldText';
import { isZeroPointValue } from '../../../contracts/values/points';
import { asPlainObject } from '../../../contracts/values/records';
import { mayBeWritten } from '../../api/transport/repeatLostOrders';
import type { Message } from '../../ui/Tone';

function costOf(error: unknown): string {
  if (!wasNeverSent(error) && mayBeWritten(error)) return '退出软件前，相同内容再次生成不会重复扣点';
  const { payload } = asPlainObject(error);
  const charged = recordText(payload, ['charged_points', 'chargedPoints'], '0');
  return isZeroPointValue(charged) ? '未扣点' : '扣点以“账号点数”为准';
}

/** Why there is no text, and what the press has cost. */
export function copyFailure(error: unknown): Message {
  const message = failureMessage(error);
  return { ...message, text: `${withoutFullStop(message.text)}；${costOf(error)}` };
}
