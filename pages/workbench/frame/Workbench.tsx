import { MessageSquareText, X } from 'lucide-react';
import { type MouseEvent, useEffect, useMemo, useRef, useState } from 'react';
import { rememberedDefaultOutputRoot } from '../../api/outputFolders';
import { useSelector } from '../../base/useSelector';
import { Button } from '../../ui/Button';
import { IconButton } from '../../ui/IconButton';
import { FeatureOverview } from '../features/FeatureOverview';
import { breadcrumbOf, sideNavGroups } from '../navGroups';
import { workspace } from '../navigation';
import { ticketReplyNotification } from '../notifications';
import type { RootStore, SignedIn } from '../RootStore';
import { BottomUsageBar } from './BottomUsageBar';
import { DefaultOutputSetupDialog } from './DefaultOutputSetupDialog';
import { FolderDialogFailure } from './FolderDialogFailure';
import { focusHeading } from './focusHeading';
import { KeptWorkspaceRoute } from './KeptWorkspaceRoute';
import { keepFocus } from './keepFocus';
import { isKeyboardInUse, openKeyboardWays } from './keyboardWays';
import { SideNav } from './SideNav';
import { TopBar } from './TopBar';
import { useDevelopmentPages } from './useDevelopmentPages';
import styles from './Workbench.module.css';

/**
 * The button that opened a page is often hidden with the previous page. Moves the Tab key's starting point to the new
 * page instead of the top of the window.
 */
function moveTabStart(page: HTMLElement) {
  const focused = document.activeElement;
  if (focused && focused !== document.body && focused.checkVisibility()) return;
  page.tabIndex = -1;
  page.focus({ preventScroll: true });
  // A page that kept the focus would take the scroll keys from the lists in it.
  page.blur();
  page.removeAttribute('tabindex');
}

/** The signed-in window: its frame, and the kept pages of which one is shown. */
export function Workbench({ root, signedIn }: { root: RootStore; signedIn: SignedIn }) {
  const navigation = useSelector(root, (state) => state.navigation);
  const account = useSelector(signedIn.account);
  const [askForFolder, setAskForFolder] = useState(() => !rememberedDefaultOutputRoot());
  const { businessMode, page, overviewOpen, kept } = navigation;
  const groups = useMemo(() => sideNavGroups(businessMode), [businessMode]);
  const active = workspace(navigation).key;

  useDevelopmentPages(root);

  useEffect(openKeyboardWays, []);
  useEffect(keepFocus, []);

  const breadcrumb = overviewOpen ? ['全部功能'] : breadcrumbOf(groups, page, businessMode);
  const title = breadcrumb.at(-1);
  const [programTitle] = useState(() => document.title);
  useEffect(() => {
    document.title = `${title} - ${programTitle}`;
    return () => {
      document.title = programTitle;
    };
  }, [title, programTitle]);

  const work = useRef<HTMLElement>(null);
  const shownPage = () => work.current?.querySelector<HTMLElement>(':scope > :not([hidden])');
  // biome-ignore lint/correctness/useExhaustiveDependencies: whenever another page is shown, or the first dialog leaves it
  useEffect(() => {
    const shown = shownPage();
    if (!shown) return;
    if (isKeyboardInUse()) return focusHeading(shown);
    moveTabStart(shown);
  }, [active, overviewOpen, askForFolder]);

  /** The second click of a double click must not press what another page has put under the pointer. */
  const place = `${active} ${overviewOpen}`;
  const pressedAt = useRef(place);
  const dropLateClick = (event: MouseEvent) => {
    if (event.detail <= 1) pressedAt.current = place;
    if (pressedAt.current === place) return;
    event.preventDefault();
    event.stopPropagation();
  };

  return (
    <div className={styles.window} onClickCapture={dropLateClick}>
      <TopBar
        onSkip={() => {
          const shown = shownPage();
          if (shown) focusHeading(shown);
        }}
        account={account}
        breadcrumb={breadcrumb}
        businessMode={businessMode}
        onBusinessChange={root.changeBusinessMode}
        onNavigate={root.navigateTo}
        onLogout={root.signOut}
        onOpenRechargeWallet={root.openRechargeWallet}
        onRefreshQuota={signedIn.account.refreshQuota}
        onRefreshNotifications={() => void signedIn.account.refreshNotifications()}
        onMarkNotificationsRead={signedIn.account.markAllRead}
        onNotificationSelect={root.openNotification}
      />
      <SideNav
        groups={groups}
        activePage={page}
        activeBusinessMode={businessMode}
        overviewOpen={overviewOpen}
        onSelect={root.navigateTo}
        onShowAllFeatures={() => root.showOverview(true)}
      />
      <div className={styles.stage}>
        {account.ticketReplyNotice && !account.ticketReplyNoticeClosed && (
          <aside className={styles.ticket} aria-label={ticketReplyNotification.title}>
            <MessageSquareText aria-hidden />
            <b>{ticketReplyNotification.title}</b>
            <p>{ticketReplyNotification.content}</p>
            <Button size="small" onClick={() => root.navigateTo('tickets')}>
              查看回复
            </Button>
            <IconButton
              size="small"
              icon={X}
              label="关闭提醒"
              onClick={signedIn.account.closeTicketReplyNotice}
            />
          </aside>
        )}
        <main ref={work} className={styles.work}>
          {kept.map((place) => (
            <KeptWorkspaceRoute
              key={place.key}
              root={root}
              signedIn={signedIn}
              workspace={place}
              active={place.key === active}
              shown={place.key === active && !overviewOpen}
            />
          ))}
          {overviewOpen && (
            <FeatureOverview
              groups={groups}
              onSelect={root.navigateTo}
              onClose={() => root.showOverview(false)}
            />
          )}
        </main>
      </div>
      <BottomUsageBar session={account.session} />
      <FolderDialogFailure />
      {askForFolder && <DefaultOutputSetupDialog onClose={() => setAskForFolder(false)} />}
    </div>
  );
}
