import { ImageIcon, MessageSquareText, Video } from 'lucide-react';
import { hasPointValue, pointsLabel, type Wallet } from '../../../contracts/values/points';
import { formatDateOnly } from '../../../contracts/values/stamps';
import { type AccountSession, isSubaccount } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { Button } from '../../ui/Button';
import { Collapsible } from '../../ui/Collapsible';
import { PageHeader } from '../../ui/PageHeader';
import { SectionHeader } from '../../ui/SectionHeader';
import { balanceFacts, usedTodayFact } from '../balanceFacts';
import { type Fact, FactGrid } from '../FactGrid';
import styles from './AccountPage.module.css';
import { ChangePasswordPanel } from './ChangePasswordPanel';
import { permissionSummary } from './permissionSummary';
import { SubaccountManager } from './SubaccountManager';

interface AccountPageProps {
  apiClient: ApiClient;
  session: AccountSession;
  onNavigate: (page: string) => void;
  onOpenRechargeWallet: (wallet: Wallet) => void;
}

function accountType(session: AccountSession): string {
  if (isSubaccount(session)) return '子账号';
  return /^(?:main|owner)$/i.test(session.role ?? '') ? '主账号' : '其他账号';
}

const limitText = (limit: unknown): string => (hasPointValue(limit) ? pointsLabel(limit) : '不限制');

const accountFacts = (session: AccountSession): Fact[][] => [
  [
    { label: '当前登录', value: session.actor_user_name || '未登录' },
    { label: '账号类型', value: accountType(session) },
    { label: '主账号', value: session.billing_account_name || '未登录' },
    { label: '当前权限', value: permissionSummary(session.permissions), wide: true },
  ],
  [
    ...balanceFacts(session),
    { label: '视频点有效期至', value: formatDateOnly(String(session.video_valid_until ?? '')) || '—' },
    usedTodayFact(session),
    { label: '单日上限', value: limitText(session.daily_point_limit) },
    { label: '单次上限', value: limitText(session.single_task_point_limit) },
  ],
];

export function AccountPage({ apiClient, session, onNavigate, onOpenRechargeWallet }: AccountPageProps) {
  return (
    <div className={styles.page}>
      <div className={styles.body}>
        <PageHeader title="子账号管理" />
        <SectionHeader title="账户信息" />
        <FactGrid rows={accountFacts(session)} />
        <SubaccountManager apiClient={apiClient} session={session} />
      </div>
      <div className={styles.foot}>
        <div className={styles.links}>
          <Button icon={ImageIcon} onClick={() => onOpenRechargeWallet('image')}>
            充值图片点数
          </Button>
          <Button icon={Video} onClick={() => onOpenRechargeWallet('video')}>
            充值视频点数
          </Button>
          <Button icon={MessageSquareText} onClick={() => onNavigate('tickets')}>
            工单中心
          </Button>
        </div>
        <ChangePasswordPanel session={session} />
        <div className={styles.note}>
          <Collapsible title="密码锁与子账号可见性">
            <p>模板库密码锁已移动到“模板库”页面设置和解锁，关闭软件后会重新锁定。</p>
            <p>读取受保护模板时，提示词内容会灰显隐藏，但仍会参与生成提交。</p>
            <p>子账号是否可以读取模板，取决于子账号权限和主账号设置。</p>
          </Collapsible>
        </div>
      </div>
    </div>
  );
}
