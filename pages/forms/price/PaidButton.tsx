import { type MouseEvent, type ReactNode, use, useEffect, useId, useState } from 'react';
import { saysSubaccountLimit } from '../../../contracts/errors/describeHttpError';
import { formatExactPoints } from '../../../contracts/values/points';
import { leftToday } from '../../api/AccountSession';
import { announceQuotaChange } from '../../api/quotaChange';
import { SessionContext } from '../../api/SessionContext';
import { notePress } from '../../base/pressSeries';
import { useShown } from '../../base/shown';
import { Button } from '../../ui/Button';
import { classNames } from '../../ui/classNames';
import { LinkButton } from '../../ui/LinkButton';
import { PointPrice } from '../../ui/PointPrice';
import { StatusLine } from '../../ui/StatusLine';
import { type Message, noMessage } from '../../ui/Tone';
import type { SettingsOffer } from '../batch/restoredSettings';
import { type Missing, useMissingField } from '../useMissingField';
import styles from './PaidButton.module.css';
import { type Price, unknownPrice } from './Price';
import { useBalance } from './useBalance';
import { useTaskLimit } from './useTaskLimit';
import { useUnsentOrder } from './useUnsentOrder';
import { useWhileShort } from './useWhileShort';

/**
 * The service checks each request alone, so a batch is compared with the balance here. The limit of a sub-account for
 * one task doesn't apply to the sum.
 */
function useShortage(price: Price | undefined): Message {
  const balance = useBalance(price?.wallet ?? 'image');
  const limit = useTaskLimit();
  const today = leftToday(use(SessionContext));
  if (price && price.dearest > limit) {
    const [asked, most] = [price.dearest, limit].map(formatExactPoints);
    const text = `单个任务 ${asked} 点，超过单次上限 ${most} 点`;
    return { text, tone: 'warning', reason: 'refused' };
  }
  if (!price?.points || balance === null || Number(price.points) <= balance) return noMessage;
  const [what, left] = balance === today ? ['今日额度', '今天还可用'] : ['点数', '可用'];
  const text = `${what}不足：本次需要 ${price.points} 点，${left} ${formatExactPoints(balance)} 点`;
  return { text, tone: 'warning', reason: 'points' };
}

const REFUSAL_LIFE_MS = 20_000;

/** The main account may recharge or raise a limit at any moment. The price is asked for again with the new numbers. */
function useNewLimits(isRefused: boolean): void {
  const isWaiting = useShown() && isRefused;
  useEffect(() => {
    if (!isWaiting) return;
    const timer = setInterval(announceQuotaChange, REFUSAL_LIFE_MS);
    return () => clearInterval(timer);
  }, [isWaiting]);
}

export interface PaidButtonProps {
  label: ReactNode;
  /** Nothing while there is nothing to pay for. */
  price: Price | undefined;
  /** The page's last message. Without it, and without children, nothing is kept free below the button. */
  message?: Message;
  /** Settings that the form can have instead, in the last line below the button. */
  offer?: SettingsOffer;
  /** Answered at the press: the button stays enabled, so that the user learns what to do. */
  missing?: Missing;
  /** What the user can't mend in the form. A text gives the reason. */
  disabled?: boolean | string;
  busy: boolean;
  busyText?: string;
  onPress(event: MouseEvent): void;
  /** Where another button of the view is the next step. */
  look?: 'plain';
  /** The button of the next step. */
  beside?: ReactNode;
  /**
   * Buttons before the price, where the form doesn't end with the paid button. It then has their size, and what needs
   * the user stands below, so that the row never moves.
   */
  before?: ReactNode;
  /** The state of what was ordered before, in the line below the button. */
  children?: ReactNode;
}

/**
 * The end of a paid form: the price beside the button. What needs the user stands above them, and what doesn't is one
 * quiet line below.
 */
export function PaidButton(props: PaidButtonProps) {
  const { price, offer, disabled = false, busyText, onPress } = props;
  const busy = props.busy || price?.isAsking === true;
  const said = useWhileShort(props.message ?? noMessage, price?.wallet, Boolean(price?.points));
  const id = useId();
  const { button, told, tell } = useMissingField(props.missing);
  /** The warning at the press that found a field missing. A later one says why that field is still missing. */
  const [earlier, setEarlier] = useState('');
  const shortage = useShortage(price);
  // It names the amounts that the messages leave open.
  const named = (refused: Message): Message => {
    if (refused.reason !== 'points') return refused;
    if (shortage.text) return shortage;
    // The total limit is the only one that isn't among the account's numbers.
    const isTotal = price?.points && saysSubaccountLimit(refused.text);
    return isTotal ? { ...refused, text: '子账号总额度不足，请联系主账号调整额度' } : refused;
  };
  const message = named(said);
  const news = price?.news.text && shortage.text ? shortage : price?.news;
  const { unsent, forgetUnsent } = useUnsentOrder(price?.news.text ? price.news : message);

  const needsUser = message.tone === 'warning' || message.tone === 'error';
  const warning = needsUser && message.reason !== 'outdated' ? message : noMessage;
  const isAnswered = warning.text !== '' && warning.text !== earlier;
  const refusal = shortage.text ? shortage : named(price?.refusal ?? noMessage);
  useNewLimits(refusal.text !== '');
  const candidates: Message[] = [
    { text: (!isAnswered && told?.text) || '', tone: 'warning' },
    news ?? noMessage,
    warning,
    disabled || busy ? noMessage : refusal,
    unsent,
  ];
  const press = (event: MouseEvent) => {
    if (tell()) return setEarlier(warning.text);
    (price ?? unknownPrice).press(() => {
      forgetUnsent();
      onPress(event);
    });
  };
  return (
    <div className={classNames(styles.end, props.before !== undefined && styles.amid)}>
      <StatusLine message={candidates.find(({ text }) => text) ?? noMessage} />
      <div className={styles.row}>
        {props.before}
        {/* While nothing can be ordered, it would read like the price of what is being made. */}
        {price && <PointPrice id={id} {...price} hidden={Boolean(disabled)} />}
        <Button
          ref={button}
          look={props.look ?? 'strong'}
          size={props.before ? 'medium' : 'large'}
          className={styles.button}
          // The reason is the description of a disabled button.
          aria-describedby={price && !disabled ? id : undefined}
          disabled={disabled}
          busy={busy}
          busyText={busyText}
          onClickCapture={notePress}
          onClick={press}
        >
          {props.label}
        </Button>
        {props.beside}
      </div>
      {(props.message || props.children) && (
        <div className={styles.status}>
          {props.children}
          <StatusLine quiet message={needsUser ? noMessage : message} />
          <StatusLine quiet message={{ text: offer?.text ?? '', tone: 'neutral' }}>
            {offer && <LinkButton onClick={offer.accept}>{offer.label}</LinkButton>}
          </StatusLine>
        </div>
      )}
    </div>
  );
}
