import { Check, QrCode } from 'lucide-react';
import { Button } from '../../ui/Button';
import { StatusLine } from '../../ui/StatusLine';
import type { Message } from '../../ui/Tone';
import { promotionLabel, walletName } from './packageChoice';
import type { RechargeNotices, RechargePackage } from './parseRechargePackages';
import { RechargeBadge } from './RechargeBadge';
import styles from './RechargeConfirmation.module.css';

interface RechargeConfirmationProps {
  offer: RechargePackage | undefined;
  /** Pays for the main account: the limits of this one stay. */
  isSubaccount: boolean;
  loading: boolean;
  notices: RechargeNotices;
  message: Message;
  onPay: (offer: RechargePackage) => void;
  onShowRules: () => void;
}

const packageRows = (offer: RechargePackage) =>
  [
    ['到账钱包', `${walletName(offer.walletType)}点数`],
    ['到账点数', offer.pointsText || '--'],
    ['有效期', offer.validityText || '--'],
    ['赠送', offer.bonusText],
    ['截止时间', offer.endAtText],
    ['限购', offer.limitPerUserText && `每人 ${offer.limitPerUserText} 次`],
    ['套餐编号', offer.packageId || '--'],
  ].filter(([, value]) => value);

export function RechargeConfirmation({
  offer,
  isSubaccount,
  loading,
  notices,
  message,
  onPay,
  onShowRules,
}: RechargeConfirmationProps) {
  const isVideo = offer?.walletType === 'video';
  const { supportWechat, supportQq } = notices;
  const contacts = [supportWechat && `微信：${supportWechat}`, supportQq && `QQ：${supportQq}`].filter(
    Boolean,
  );
  const terms = [
    '点数不自动续费',
    '失败任务按规则退回',
    isVideo ? '视频充值不参与推广分成' : '赠送点数不参与佣金',
  ];
  return (
    <section className={styles.panel} aria-label="充值确认">
      <div className={styles.summary}>
        <div className={styles.head}>
          <h2>充值确认</h2>
          {offer && <RechargeBadge label={promotionLabel(offer)} />}
        </div>
        {offer ? (
          <>
            <b className={styles.name}>{offer.displayName}</b>
            <b className={styles.amount}>{offer.amountText || '未返回价格'}</b>
            <dl className={styles.rows}>
              {packageRows(offer).map(([label, value]) => (
                <div key={label}>
                  <dt>{label}</dt>
                  <dd>{value}</dd>
                </div>
              ))}
            </dl>
            {offer.subtitleText && <p className={styles.subtitle}>{offer.subtitleText}</p>}
            {!offer.canPurchaseFlag && (
              <StatusLine tone="warning" message={offer.unavailableText || '该套餐暂不可购买'} />
            )}
          </>
        ) : (
          <p className={styles.subtitle}>请先选择套餐。</p>
        )}
      </div>
      {offer && (
        <div className={styles.foot}>
          {isSubaccount && (
            <StatusLine
              tone="warning"
              message="点数充入主账号，不会提高本账号的额度；额度请联系主账号调整。"
            />
          )}
          <Button
            look="strong"
            size="large"
            icon={QrCode}
            disabled={!offer.canPurchaseFlag}
            busy={loading}
            onClick={() => onPay(offer)}
          >
            {offer.canPurchaseFlag ? '扫码付款' : '当前套餐不可购买'}
          </Button>
          {!isVideo && <Button onClick={onShowRules}>查看扣点规则</Button>}
          <ul className={styles.terms}>
            {terms.map((term) => (
              <li key={term}>
                <Check aria-hidden />
                {term}
              </li>
            ))}
          </ul>
          {contacts.length > 0 && <p className={styles.contacts}>客服：{contacts.join('  ')}</p>}
          <StatusLine message={message} />
        </div>
      )}
    </section>
  );
}
