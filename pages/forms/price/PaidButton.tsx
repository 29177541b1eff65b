import { type ReactNode, use, useId, useRef, useState } from 'react';
import { formatExactPoints, parsePointNumber } from '../../../contracts/values/points';
import { imageRemainingBalance, videoRemainingBalance } from '../../api/AccountSession';
import { SessionContext } from '../../api/SessionContext';
import { Button } from '../../ui/Button';
import { PointPrice } from '../../ui/PointPrice';
import { StatusLine } from '../../ui/StatusLine';
import { type Message, noMessage } from '../../ui/Tone';
import { focusMissing, type Missing, useMissingMark } from './missingField';
import styles from './PaidButton.module.css';
import type { Price } from './Price';

/** The service checks each request alone, so a batch is compared with the balance here. */
function useShortage(price: Price | undefined): Message {
  const session = use(SessionContext);
  const isVideo = price?.wallet === 'video';
  const balance = parsePointNumber(isVideo ? videoRemainingBalance(session) : imageRemainingBalance(session));
  if (!price?.points || balance === null || Number(price.points) <= balance) return noMessage;
  const text = `点数不足：本次需要 ${price.points} 点，可用 ${formatExactPoints(balance)} 点`;
  return { text, tone: 'warning', reason: 'points' };
}

export interface PaidButtonProps {
  label: ReactNode;
  /** Nothing while there is nothing to pay for. */
  price: Price | undefined;
  /** The page's last message. */
  message?: Message;
  /** Answered at the press: the button stays enabled, so that the user learns what to do. */
  missing?: Missing;
  /** What the user can't mend in the form. A text gives the reason. */
  disabled?: boolean | string;
  busy: boolean;
  busyText?: string;
  onPress(): void;
}

/**
 * The end of a paid form: the price beside the button. What needs the user stands above them, and what doesn't is one
 * quiet line below.
 */
export function PaidButton(props: PaidButtonProps) {
  const { price, message = noMessage, missing, disabled = false, busy, busyText, onPress } = props;
  const id = useId();
  const button = useRef<HTMLButtonElement>(null);
  const [told, setTold] = useState('');
  const answered = missing?.text === told ? missing : undefined;
  useMissingMark(button, answered);
  const shortage = useShortage(price);

  const needsUser = message.tone === 'warning' || message.tone === 'error';
  const refusal = shortage.text ? shortage : (price?.refusal ?? noMessage);
  const candidates: Message[] = [
    { text: answered?.text ?? '', tone: 'warning' },
    needsUser ? message : noMessage,
    disabled || busy ? noMessage : refusal,
  ];
  const press = () => {
    if (!missing) return onPress();
    setTold(missing.text);
    if (button.current) focusMissing(button.current, missing);
  };
  return (
    <div className={styles.end}>
      <StatusLine message={candidates.find(({ text }) => text) ?? noMessage} />
      <div className={styles.row}>
        {price && <PointPrice id={id} points={price.points} note={price.note} />}
        <Button
          ref={button}
          look="strong"
          size="large"
          className={styles.button}
          // The reason is the description of a disabled button.
          aria-describedby={price && !disabled ? id : undefined}
          disabled={disabled}
          busy={busy}
          busyText={busyText}
          onClick={press}
        >
          {props.label}
        </Button>
      </div>
      <div className={styles.status}>
        <StatusLine quiet message={needsUser ? noMessage : message} />
      </div>
    </div>
  );
}
