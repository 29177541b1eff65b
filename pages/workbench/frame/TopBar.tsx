import { RefreshCw } from 'lucide-react';
import type { MouseEvent } from 'react';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { pointsLabel, type Wallet } from '../../../contracts/values/points';
import { imageRemainingBalance, videoRemainingBalance } from '../../api/AccountSession';
import { clientVersion } from '../../api/clientVersion';
import { classNames } from '../../ui/classNames';
import { Logo } from '../../ui/Logo';
import { Tooltip } from '../../ui/Tooltip';
import motion from '../../ui/turning.module.css';
import type { AccountState } from '../SignedInAccount';
import { WindowButtons } from '../WindowButtons';
import { NotificationCenter, type NotificationCenterProps } from './NotificationCenter';
import { SettingsMenu } from './SettingsMenu';
import styles from './TopBar.module.css';

const businessTabs = [
  { mode: 'domestic', label: '国内电商' },
  { mode: 'crossBorder', label: '跨境电商' },
] as const;

interface TopBarProps extends Omit<NotificationCenterProps, 'account'> {
  account: AccountState;
  breadcrumb: readonly string[];
  businessMode: BusinessMode;
  onBusinessChange: (mode: BusinessMode) => void;
  onNavigate: (page: string) => void;
  onLogout: () => void;
  onOpenRechargeWallet: (wallet: Wallet) => void;
  onRefreshQuota: () => void;
  /** Moves the focus past the bar and the navigation. */
  onSkip: () => void;
}

/** React also bubbles events from panels that are rendered elsewhere in the document; those never reach the bar. */
function isDragArea(bar: Element, element: Element | null): boolean {
  if (!element || getComputedStyle(element).getPropertyValue('app-region') === 'no-drag') return false;
  return element === bar || isDragArea(bar, element.parentElement);
}

/** The top bar: breadcrumb, business mode, balances, account and window buttons. */
export function TopBar({
  account,
  breadcrumb,
  businessMode,
  onBusinessChange,
  onNavigate,
  onLogout,
  onOpenRechargeWallet,
  onRefreshQuota,
  onSkip,
  ...notifications
}: TopBarProps) {
  const { session, quotaRefreshing, quotaRefreshFailed, ticketReplyNotice } = account;
  const edition = `${orvanta.clientEditionLabel || '正式版'} ${clientVersion}`;
  const name = session.actor_user_name || '当前账号';
  const refreshLabel = quotaRefreshing ? '刷新中' : quotaRefreshFailed ? '重试刷新' : '刷新';
  const maximise = ({ currentTarget: bar, target }: MouseEvent) => {
    if (isDragArea(bar, target as Element)) void orvanta.toggleMaximizeWindow();
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the window's own button does the same
    <header className={styles.bar} onDoubleClick={maximise}>
      <button type="button" className={styles.skip} onClick={onSkip}>
        跳到当前页面（F6 在导航、表单和结果间切换）
      </button>
      <div className={styles.brand} title={edition}>
        <Logo size={26} />
        <div>
          <b>Orvanta</b>
          <small>{edition}</small>
        </div>
      </div>
      <nav className={styles.crumbs} aria-label="当前位置">
        {breadcrumb.map((text) => (
          <span key={text}>{text}</span>
        ))}
      </nav>
      <nav className={styles.business} aria-label="业务工作区">
        {businessTabs.map(({ mode, label }) => (
          <button
            key={mode}
            type="button"
            aria-current={mode === businessMode ? 'true' : undefined}
            onClick={() => onBusinessChange(mode)}
          >
            {label}
          </button>
        ))}
      </nav>
      <div className={styles.purse}>
        <button type="button" onClick={() => onOpenRechargeWallet('image')}>
          图片 <b>{pointsLabel(imageRemainingBalance(session))}</b>
        </button>
        <button type="button" onClick={() => onOpenRechargeWallet('video')}>
          视频 <b>{pointsLabel(videoRemainingBalance(session))}</b>
        </button>
        <Tooltip text={quotaRefreshFailed ? '额度刷新失败，请重试' : '刷新账户额度'} side="bottom">
          <button
            type="button"
            aria-disabled={quotaRefreshing || undefined}
            onClick={quotaRefreshing ? undefined : onRefreshQuota}
          >
            <RefreshCw className={classNames(quotaRefreshing && motion.turning)} aria-hidden />
            {refreshLabel}
          </button>
        </Tooltip>
      </div>
      <NotificationCenter account={account} {...notifications} />
      <Tooltip text={name} side="bottom">
        <span className={styles.name}>{name}</span>
      </Tooltip>
      <button type="button" className={styles.recharge} onClick={() => onNavigate('recharge')}>
        充值中心
      </button>
      <SettingsMenu ticketReplyNotice={ticketReplyNotice} onNavigate={onNavigate} onLogout={onLogout} />
      <WindowButtons />
    </header>
  );
}
