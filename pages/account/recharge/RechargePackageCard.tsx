import { Ban, Circle, CircleCheck } from 'lucide-react';
import { classNames } from '../../ui/classNames';
import { promotionLabel, walletName } from './packageChoice';
import type { RechargePackage } from './parseRechargePackages';
import { RechargeBadge } from './RechargeBadge';
import styles from './RechargePackageCard.module.css';

interface RechargePackageCardProps {
  offer: RechargePackage;
  selected: boolean;
  onSelect: () => void;
}

function choiceMark({ canPurchaseFlag, unavailableText }: RechargePackage, selected: boolean) {
  if (!canPurchaseFlag) return { Sign: Ban, text: unavailableText || '不可购买' };
  return selected ? { Sign: CircleCheck, text: '已选择' } : { Sign: Circle, text: '选择' };
}

export function RechargePackageCard({ offer, selected, onSelect }: RechargePackageCardProps) {
  const { pointsText, validityText, endAtText, limitPerUserText } = offer;
  const promotion = promotionLabel(offer);
  const { Sign, text } = choiceMark(offer, selected);
  return (
    <button
      type="button"
      className={classNames(styles.card, !offer.canPurchaseFlag && styles.off)}
      aria-pressed={selected}
      onClick={onSelect}
    >
      <span className={styles.head}>
        <b>{offer.displayName}</b>
        <RechargeBadge
          label={offer.badgeText || offer.bonusText || promotion}
          tone={promotion ? 'gold' : 'blue'}
        />
      </span>
      <span className={styles.subtitle}>{offer.subtitleText}</span>
      <b className={styles.amount}>{offer.amountText || '未返回价格'}</b>
      <span className={styles.badges}>
        <RechargeBadge
          tone="gray"
          label={pointsText && `${walletName(offer.walletType)}点数：${pointsText}`}
        />
        <RechargeBadge tone="gray" label={validityText && `有效期：${validityText}`} />
        {offer.packageTypeText === 'temporary' && <RechargeBadge tone="blue" label="限时" />}
        <RechargeBadge tone="gray" label={endAtText && `截止 ${endAtText}`} />
        <RechargeBadge tone="gray" label={limitPerUserText && `每人限购 ${limitPerUserText} 次`} />
      </span>
      <span className={styles.choice}>
        <Sign aria-hidden />
        {text}
      </span>
    </button>
  );
}
