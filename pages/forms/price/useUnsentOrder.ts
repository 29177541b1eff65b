import { useState } from 'react';
import { type Message, noMessage } from '../../ui/Tone';

const UNSENT: Message = {
  text: '上一份尚未提交，未扣点；如仍需要，请核对图片和设置后重新生成',
  tone: 'warning',
  // The first words were announced, and these come while the user types.
  isAnnounced: true,
};

/**
 * Keeps the message that an order wasn't sent since its form has changed. The form's next change ends the message, often
 * before anybody has read it, and no card tells of the order.
 */
export function useUnsentOrder(message: Message): { unsent: Message; forgetUnsent(): void } {
  /** After the next press, the page may still show the old message for a moment. */
  const [step, setStep] = useState<'none' | 'told' | 'answered'>('none');
  const isTold = message.reason === 'outdated';
  if (isTold && step === 'none') setStep('told');
  const isOver = step === 'answered' ? !isTold : message.reason === 'cancelled';
  if (isOver && step !== 'none') setStep('none');
  return {
    unsent: step !== 'told' ? noMessage : isTold ? message : UNSENT,
    forgetUnsent: () => setStep(isTold ? 'answered' : 'none'),
  };
}
