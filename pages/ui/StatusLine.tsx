import { CircleAlert, CircleCheck, Info, TriangleAlert } from 'lucide-react';
import { classNames } from './classNames';
import { RechargeLink } from './RechargeLink';
import { Ring } from './Ring';
import styles from './StatusLine.module.css';
import type { Message, Tone } from './Tone';
import tones from './tones.module.css';

const signs = { neutral: Info, success: CircleCheck, warning: TriangleAlert, error: CircleAlert };

/** Guesses the tone of a text that comes without one. Callers that know the tone should pass it. */
export const messageTextClass = (message: string): 'success' | 'error' =>
  /成功|已请求|已发送/.test(message) ? 'success' : 'error';

interface StatusLineProps {
  /** Empty renders nothing visible. A failure comes as a `Message`, whose tone and reason are shown too. */
  message: string | Message;
  tone?: Tone;
  className?: string;
}

/** A message of a page, announced to screen readers when it changes. */
export function StatusLine({ message, className, ...props }: StatusLineProps) {
  const { text, reason, ...said }: Partial<Message> =
    typeof message === 'string' ? { text: message } : message;
  const tone = props.tone ?? said.tone ?? messageTextClass(text ?? '');
  const Sign = tone === 'working' ? null : signs[tone];
  return (
    <div role={tone === 'error' ? 'alert' : 'status'}>
      {text && (
        <p className={classNames(styles.line, tones[tone], className)}>
          {Sign ? <Sign aria-hidden /> : <Ring />}
          <span>{text}</span>
          <RechargeLink reason={reason} />
        </p>
      )}
    </div>
  );
}
