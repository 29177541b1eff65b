import { MessageSquareText } from 'lucide-react';
import { useMemo, useState, useSyncExternalStore } from 'react';
import { rememberedDefaultOutputRoot } from '../api/outputFolders';
import { Button } from '../ui/Button';
import { BottomUsageBar } from './BottomUsageBar';
import { DefaultOutputSetupDialog } from './DefaultOutputSetupDialog';
import { FeatureOverview } from './FeatureOverview';
import { KeptWorkspaceRoute } from './KeptWorkspaceRoute';
import { breadcrumbOf, sideNavGroups } from './navGroups';
import { workspace } from './navigation';
import { ticketReplyNotification } from './notifications';
import type { Shell, SignedIn } from './Shell';
import { SideNav } from './SideNav';
import { TopBar } from './TopBar';
import styles from './Workbench.module.css';

/** The signed-in window: its frame, and the kept pages of which one is shown. */
export function Workbench({ shell, signedIn }: { shell: Shell; signedIn: SignedIn }) {
  const { navigation } = useSyncExternalStore(shell.subscribe, shell.getState);
  const account = useSyncExternalStore(signedIn.account.subscribe, signedIn.account.getState);
  const [askForFolder, setAskForFolder] = useState(() => !rememberedDefaultOutputRoot());
  const { businessMode, page, overviewOpen, kept } = navigation;
  const groups = useMemo(() => sideNavGroups(businessMode), [businessMode]);
  const active = workspace(navigation).key;

  return (
    <div className={styles.window}>
      <TopBar
        account={account}
        breadcrumb={overviewOpen ? ['全部功能'] : breadcrumbOf(groups, page, businessMode)}
        businessMode={businessMode}
        onBusinessChange={shell.changeBusinessMode}
        onNavigate={shell.navigateTo}
        onLogout={shell.signOut}
        onOpenRechargeWallet={shell.openRechargeWallet}
        onRefreshQuota={signedIn.account.refreshQuota}
        onRefreshNotifications={() => void signedIn.account.refreshNotifications()}
        onMarkNotificationsRead={signedIn.account.markAllRead}
        onNotificationSelect={shell.openNotification}
      />
      <SideNav
        groups={groups}
        activePage={page}
        activeBusinessMode={businessMode}
        overviewOpen={overviewOpen}
        onSelect={shell.navigateTo}
        onShowAllFeatures={() => shell.showOverview(true)}
      />
      <div className={styles.stage}>
        {account.ticketReplyNotice && (
          <aside className={styles.ticket} aria-label={ticketReplyNotification.title}>
            <MessageSquareText aria-hidden />
            <b>{ticketReplyNotification.title}</b>
            <p>{ticketReplyNotification.content}</p>
            <Button size="small" onClick={() => shell.navigateTo('tickets')}>
              查看回复
            </Button>
          </aside>
        )}
        <main className={styles.work}>
          {kept.map((place) => (
            <KeptWorkspaceRoute
              key={place.key}
              shell={shell}
              signedIn={signedIn}
              workspace={place}
              active={place.key === active}
              shown={place.key === active && !overviewOpen}
            />
          ))}
          {overviewOpen && (
            <FeatureOverview
              groups={groups}
              onSelect={shell.navigateTo}
              onClose={() => shell.showOverview(false)}
            />
          )}
        </main>
      </div>
      <BottomUsageBar session={account.session} />
      {askForFolder && <DefaultOutputSetupDialog onClose={() => setAskForFolder(false)} />}
    </div>
  );
}
