import { CircleAlert, PackageOpen, RefreshCw } from 'lucide-react';
import { useState } from 'react';
import type { Wallet } from '../../../contracts/values/points';
import { pointsLabel } from '../../../contracts/values/points';
import { type AccountSession, isSubaccount } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { useLoadWhenShown } from '../../base/useLoadWhenShown';
import { useSelector } from '../../base/useSelector';
import { Button } from '../../ui/Button';
import { EmptyState } from '../../ui/EmptyState';
import { HiddenHeading } from '../../ui/HiddenHeading';
import { PageHeader } from '../../ui/PageHeader';
import { Tabs } from '../../ui/Tabs';
import { balanceFacts } from '../balanceFacts';
import { PointsFigure } from '../FactGrid';
import { PaymentDialog } from './PaymentDialog';
import { groupsOfWallet, selectedPackage, walletName } from './packageChoice';
import { Recharge } from './Recharge';
import { RechargeBadge } from './RechargeBadge';
import { RechargeConfirmation } from './RechargeConfirmation';
import { RechargePackageCard } from './RechargePackageCard';
import styles from './RechargePage.module.css';

const TABS = [
  { value: 'image', label: '充值图片点数' },
  { value: 'video', label: '充值视频点数' },
] as const;

const WALLET_TEXTS = {
  image: {
    use: '图片点数用于图片、文字脚本和素材。',
    title: '图片套餐',
    none: '图片充值套餐暂未配置，请联系管理员。',
  },
  video: {
    use: '视频点数只用于成片视频生成和处理，不含图片套餐权益。',
    title: '视频套餐',
    none: '视频充值套餐暂未配置，请联系管理员。',
  },
};

interface RechargePageProps {
  apiClient: ApiClient;
  session: AccountSession;
  rechargeWallet: Wallet;
  onRechargeWalletChange: (wallet: Wallet) => void;
  onNavigate: (page: string) => void;
  onShowPointRules: () => void;
}

export function RechargePage({
  apiClient,
  session,
  rechargeWallet: wallet,
  onRechargeWalletChange,
  onNavigate,
  onShowPointRules,
}: RechargePageProps) {
  const [recharge] = useState(() => new Recharge(apiClient));
  const [chosenId, setChosenId] = useState<string | null>(null);
  const { loading, failed, groups: allGroups, notices, payment, sideMessage } = useSelector(recharge);
  useLoadWhenShown(recharge.loadRechargePackages);

  const groups = groupsOfWallet(allGroups, wallet);
  const selected = selectedPackage(groups, chosenId);
  const texts = WALLET_TEXTS[wallet];
  const usedToday = pointsLabel(session.today_used);

  return (
    <div className={styles.page}>
      <div className={styles.top}>
        <HiddenHeading>充值</HiddenHeading>
        <p>原有点数计入图片点；视频生成需使用视频点。</p>
        <Button icon={RefreshCw} busy={loading} onClick={recharge.loadRechargePackages}>
          刷新套餐
        </Button>
      </div>
      <div className={styles.balances}>
        {[...balanceFacts(session), { label: '今日已用', value: usedToday }].map(({ label, value }) => (
          <p key={label}>
            {label}：<PointsFigure label={value} />
          </p>
        ))}
        <p>
          {notices.rechargeNotice || '充值采用人工核对入账，最终入账点数、设备权益和充值状态以审核结果为准。'}
        </p>
      </div>
      <div className={styles.wallets}>
        <Tabs label="充值钱包" tabs={TABS} value={wallet} onChange={onRechargeWalletChange}>
          <p className={styles.use}>{texts.use}</p>
          <div className={styles.packages}>
            <PageHeader compact title={texts.title} subtitle="请选择要充值的钱包和套餐。">
              <RechargeBadge tone="blue" label={`${walletName(wallet)}点数`} />
            </PageHeader>
            {loading && !failed && allGroups.length === 0 && (
              <EmptyState
                alone
                icon={RefreshCw}
                title="正在读取套餐配置"
                text="请稍等，正在从服务端同步套餐。"
              />
            )}
            {failed && (
              <EmptyState
                alone
                icon={CircleAlert}
                title="套餐读取失败，请稍后重试"
                action={<Button onClick={recharge.loadRechargePackages}>刷新</Button>}
              />
            )}
            {!loading && !failed && groups.length === 0 && (
              <EmptyState alone icon={PackageOpen} title={texts.none} />
            )}
            {groups.map(({ groupId, groupName, packages }) => (
              <div key={groupId}>
                <h3 className={styles.group}>
                  {groupName} <small>{packages.length} 个套餐</small>
                </h3>
                <div className={styles.cards}>
                  {packages.map((offer) => (
                    <RechargePackageCard
                      key={offer.packageId || offer.displayName}
                      offer={offer}
                      selected={offer === selected}
                      onSelect={() => setChosenId(offer.packageId)}
                    />
                  ))}
                </div>
              </div>
            ))}
            <p className={styles.used}>今日已用：{usedToday}</p>
          </div>
          <RechargeConfirmation
            offer={selected}
            isSubaccount={isSubaccount(session)}
            loading={loading}
            notices={notices}
            message={sideMessage}
            onPay={recharge.openPayment}
            onShowRules={onShowPointRules}
          />
        </Tabs>
      </div>
      {payment && (
        <PaymentDialog
          recharge={recharge}
          payment={payment}
          onOpenTickets={() => {
            recharge.closePayment();
            onNavigate('tickets');
          }}
        />
      )}
    </div>
  );
}
