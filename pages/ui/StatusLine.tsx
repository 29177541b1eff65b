import { Check, CircleAlert, Info, TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import { classNames } from './classNames';
import { RechargeLink } from './RechargeLink';
import { Ring } from './Ring';
import styles from './StatusLine.module.css';
import type { Message, Tone } from './Tone';
import tones from './tones.module.css';

const signs = { neutral: Info, success: Check, warning: TriangleAlert, error: CircleAlert };

/** An empty text renders nothing visible. A plain text needs a tone; a `Message` brings its own. */
type StatusLineProps = {
  className?: string;
  /** Text alone, as for finished work. */
  quiet?: boolean;
  /** The next step, as a `LinkButton`. */
  children?: ReactNode;
} & ({ message: Message; tone?: Tone } | { message: string | Message; tone: Tone });

/** A message of a page, read by screen readers when it changes unless they have heard of it. */
export function StatusLine({ message, className, quiet = false, children, ...props }: StatusLineProps) {
  const said: Message = typeof message === 'string' ? { text: message, tone: 'neutral' } : message;
  const { text, reason } = said;
  const tone = props.tone ?? said.tone;
  const Sign = tone === 'working' ? null : signs[tone];
  const role = tone === 'error' ? 'alert' : 'status';
  return (
    <div role={said.isAnnounced ? undefined : role}>
      {text && (
        <p
          className={classNames(
            styles.line,
            tones[tone],
            (quiet || tone === 'success') && styles.quiet,
            className,
          )}
        >
          {Sign ? <Sign aria-hidden /> : <Ring small={quiet} />}
          <span>{text}</span>
          <RechargeLink reason={reason} />
          {children}
        </p>
      )}
    </div>
  );
}
