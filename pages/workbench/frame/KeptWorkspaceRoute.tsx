import { memo, useMemo } from 'react';
import { isSubaccount } from '../../api/AccountSession';
import { SessionContext } from '../../api/SessionContext';
import { ShownContext } from '../../base/shown';
import { useSelector } from '../../base/useSelector';
import { RechargeContext } from '../../ui/RechargeLink';
import { screenTitle } from '../navGroups';
import type { KeptWorkspace } from '../navigation';
import type { RootStore, SignedIn } from '../RootStore';
import { PageSwitch } from './PageSwitch';
import styles from './Workbench.module.css';

interface KeptWorkspaceRouteProps {
  root: RootStore;
  signedIn: SignedIn;
  workspace: KeptWorkspace;
  /** Also while the overview covers it. */
  active: boolean;
  shown: boolean;
}

/** One kept page. While hidden it stays mounted but doesn't render. */
export const KeptWorkspaceRoute = memo(function KeptWorkspaceRoute({
  shown,
  ...page
}: KeptWorkspaceRouteProps) {
  return (
    <div className={styles.page} hidden={!shown}>
      <ShownContext value={shown}>
        <KeptPage {...page} />
      </ShownContext>
    </div>
  );
});

function KeptPage({
  root,
  signedIn: { account, client },
  workspace: { key, businessMode, page, developmentPage },
  active,
}: Omit<KeptWorkspaceRouteProps, 'shown'>) {
  const { session, ticketAnswers } = useSelector(account, ({ session, ticketAnswers }) => ({
    session,
    ticketAnswers,
  }));
  const handOvers = useSelector(root, (state) => ({
    rechargeWallet: state.rechargeWallet,
    manualChapter: state.manualChapter,
    videoToolsRequest: state.videoToolsRequests[businessMode],
    smartScriptApplication: state.smartScripts[key],
  }));
  const actions = useMemo(
    () => ({
      onNavigate: root.navigateTo,
      onTaskSettled: () => void account.refreshQuota(),
      onShowAllFeatures: () => root.showOverview(true),
      onReturnFromGuide: root.returnFromGuide,
      onRechargeWalletChange: root.setRechargeWallet,
      onOpenRechargeWallet: root.openRechargeWallet,
      onManualChapterChange: root.showManualChapter,
      onShowPointRules: root.openPointRules,
      onOpenAgent: root.openAgent,
      onOpenVideoTools: (request: Readonly<Record<string, unknown>>) =>
        root.openVideoTools(request, businessMode),
      onApplySmartScript: (script: Parameters<RootStore['applySmartScript']>[0]) =>
        root.applySmartScript(script, businessMode),
      onSmartScriptApplied: (id: number) => root.smartScriptApplied(id, businessMode),
    }),
    [root, account, businessMode],
  );
  const isLimited = isSubaccount(session);
  const rechargePlace = useMemo(
    () =>
      // A subaccount may have reached its own limits, which the account page lists.
      isLimited
        ? { label: '查看额度', open: () => root.navigateTo('account') }
        : { label: '去充值', open: root.openRechargeWallet },
    [root, isLimited],
  );
  return (
    <SessionContext value={session}>
      <RechargeContext value={rechargePlace}>
        <PageSwitch
          {...actions}
          {...handOvers}
          page={page}
          developmentPage={developmentPage}
          title={screenTitle(page, businessMode)}
          businessMode={businessMode}
          apiClient={client}
          session={session}
          active={active}
          ticketAnswers={ticketAnswers}
        />
      </RechargeContext>
    </SessionContext>
  );
}
