import { CircleAlert, CircleCheck, Info, TriangleAlert } from 'lucide-react';
import { classNames } from './classNames';
import { RechargeLink } from './RechargeLink';
import { Ring } from './Ring';
import styles from './StatusLine.module.css';
import type { Tone } from './Tone';
import tones from './tones.module.css';

const signs = { neutral: Info, success: CircleCheck, warning: TriangleAlert, error: CircleAlert };

/** Guesses the tone of a text that comes without one. Callers that know the tone should pass it. */
export const messageTextClass = (message: string): 'success' | 'error' =>
  /成功|已请求|已发送/.test(message) ? 'success' : 'error';

interface StatusLineProps {
  /** Empty renders nothing visible. */
  message: string;
  tone?: Tone;
  className?: string;
}

/** A message of a page, announced to screen readers when it changes. */
export function StatusLine({ message, tone = messageTextClass(message), className }: StatusLineProps) {
  const Sign = tone === 'working' ? null : signs[tone];
  return (
    <div role={tone === 'error' ? 'alert' : 'status'}>
      {message && (
        <p className={classNames(styles.line, tones[tone], className)}>
          {Sign ? <Sign aria-hidden /> : <Ring />}
          <span>{message}</span>
          <RechargeLink message={message} />
        </p>
      )}
    </div>
  );
}
