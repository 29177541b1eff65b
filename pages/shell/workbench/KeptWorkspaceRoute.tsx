import { memo, useMemo } from 'react';
import { isSubaccount } from '../../api/AccountSession';
import { SessionContext } from '../../api/SessionContext';
import { ShownContext } from '../../base/shown';
import { useSelector } from '../../base/useSelector';
import { RechargeContext } from '../../ui/RechargeLink';
import { screenTitle } from '../navGroups';
import type { KeptWorkspace } from '../navigation';
import type { Shell, SignedIn } from '../Shell';
import { PageSwitch } from './PageSwitch';
import styles from './Workbench.module.css';

interface KeptWorkspaceRouteProps {
  shell: Shell;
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
  shell,
  signedIn: { account, client },
  workspace: { key, businessMode, page, developmentPage },
  active,
}: Omit<KeptWorkspaceRouteProps, 'shown'>) {
  const { session, ticketAnswers } = useSelector(account, ({ session, ticketAnswers }) => ({
    session,
    ticketAnswers,
  }));
  const handOvers = useSelector(shell, (state) => ({
    rechargeWallet: state.rechargeWallet,
    videoToolsRequest: state.videoToolsRequests[businessMode],
    smartScriptApplication: state.smartScripts[key],
  }));
  const actions = useMemo(
    () => ({
      onNavigate: shell.navigateTo,
      onTaskSettled: () => void account.refreshQuota(),
      onShowAllFeatures: () => shell.showOverview(true),
      onReturnFromGuide: shell.returnFromGuide,
      onRechargeWalletChange: shell.setRechargeWallet,
      onOpenRechargeWallet: shell.openRechargeWallet,
      onOpenAgent: shell.openAgent,
      onOpenVideoTools: (request: Readonly<Record<string, unknown>>) =>
        shell.openVideoTools(request, businessMode),
      onApplySmartScript: (script: Parameters<Shell['applySmartScript']>[0]) =>
        shell.applySmartScript(script, businessMode),
      onSmartScriptApplied: (id: number) => shell.smartScriptApplied(id, businessMode),
    }),
    [shell, account, businessMode],
  );
  const isLimited = isSubaccount(session);
  const rechargePlace = useMemo(
    () =>
      // A subaccount may have reached its own limits, which the account page lists.
      isLimited
        ? { label: '查看额度', open: () => shell.navigateTo('account') }
        : { label: '去充值', open: () => shell.navigateTo('recharge') },
    [shell, isLimited],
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
