import { memo, useMemo, useSyncExternalStore } from 'react';
import { screenTitle } from '../navGroups';
import type { KeptWorkspace } from '../navigation';
import type { Shell, SignedIn } from '../Shell';
import { PageSwitch } from './PageSwitch';
import styles from './Workbench.module.css';

interface KeptWorkspaceRouteProps {
  shell: Shell;
  signedIn: SignedIn;
  workspace: KeptWorkspace;
  /** Also while the overview lies over it. */
  active: boolean;
  shown: boolean;
}

/** One kept page. It is drawn again only when something of its own changes. */
export const KeptWorkspaceRoute = memo(function KeptWorkspaceRoute({
  shell,
  signedIn: { account, client },
  workspace: { key, businessMode, page },
  active,
  shown,
}: KeptWorkspaceRouteProps) {
  const session = useSyncExternalStore(account.subscribe, () => account.getState().session);
  const rechargeWallet = useSyncExternalStore(shell.subscribe, () => shell.getState().rechargeWallet);
  const videoToolsRequest = useSyncExternalStore(
    shell.subscribe,
    () => shell.getState().videoToolsRequests[businessMode],
  );
  const smartScriptApplication = useSyncExternalStore(
    shell.subscribe,
    () => shell.getState().smartScripts[key],
  );
  const actions = useMemo(
    () => ({
      onNavigate: shell.navigateTo,
      onTaskSettled: () => void account.refreshQuota(),
      onShowAllFeatures: () => shell.showOverview(true),
      onReturnFromGuide: shell.returnFromGuide,
      onRechargeWalletChange: shell.setRechargeWallet,
      onOpenRechargeWallet: shell.openRechargeWallet,
      onOpenVideoTools: (request: Readonly<Record<string, unknown>>) =>
        shell.openVideoTools(request, businessMode),
      onApplySmartScript: (script: Parameters<Shell['applySmartScript']>[0]) =>
        shell.applySmartScript(script, businessMode),
      onSmartScriptApplied: (id: number) => shell.smartScriptApplied(id, businessMode),
    }),
    [shell, account, businessMode],
  );
  return (
    <div className={styles.page} hidden={!shown}>
      <PageSwitch
        {...actions}
        page={page}
        title={screenTitle(page, businessMode)}
        businessMode={businessMode}
        apiClient={client}
        session={session}
        active={active}
        rechargeWallet={rechargeWallet}
        videoToolsRequest={videoToolsRequest}
        smartScriptApplication={smartScriptApplication}
      />
    </div>
  );
});
