import { lazy, Suspense, useEffect, useState } from 'react';
import type { AccountSession } from '../api/AccountSession';
import { useSelector } from '../base/useSelector';
import { wait } from '../base/wait';
import { WaitWhileWriting } from '../ui/WaitWhileWriting';
import { blockContextMenuOutsideEditable, blockCopyOutsideEditable } from './editableTargets';
import type { RootStore } from './RootStore';
import { AuthShell } from './sign-in/AuthShell';
import { updateForceFlag } from './update/appUpdate';
import { useAppUpdate } from './update/useAppUpdate';

/** Most of the client, loaded separately so that the sign-in screen appears sooner. */
const loadSignedInClient = async () => (await import('./SignedInClient')).SignedInClient;
const SignedInClient = lazy(async () => ({ default: await loadSignedInClient() }));
const AppUpdateDialog = lazy(async () => ({
  default: (await import('./update/AppUpdateDialog')).AppUpdateDialog,
}));

/** Resolves once earlier changes have been painted. */
const nextPaint = () => new Promise((done) => requestAnimationFrame(() => setTimeout(done)));

/** The root component: the sign-in screen or the workbench, and the background services. */
export function ClientShell({ root }: { root: RootStore }) {
  const { auth, signedIn } = useSelector(root, ({ auth, signedIn }) => ({ auth, signedIn }));
  const signingIn = auth !== null;
  const accessToken = signedIn?.account.getState().session.access_token ?? '';
  const [quiet, setQuiet] = useState(false);
  const [entering, setEntering] = useState(false);
  const { update, dismissUpdate } = useAppUpdate();

  useEffect(() => {
    orvanta.setWindowMode(signingIn ? 'auth' : 'workspace').catch(() => {});
  }, [signingIn]);
  useEffect(() => {
    orvanta.setHotCollectorBridgeSession({ accessToken }).catch(() => {});
  }, [accessToken]);
  useEffect(() => {
    const waiting = requestIdleCallback(() => setQuiet(true));
    return () => cancelIdleCallback(waiting);
  }, []);

  const enter = async (session: AccountSession) => {
    const [{ createApiClient }] = await Promise.all([import('../api/ApiClient'), loadSignedInClient()]);
    // Resize the empty window first. Otherwise the workbench would be laid out twice, once in the small window, or the
    // sign-in screen would show in the corner of the large one.
    setEntering(true);
    try {
      await Promise.race([nextPaint(), wait(100)]);
      await Promise.race([orvanta.setWindowMode('workspace').catch(() => {}), wait(500)]);
      root.signIn(session, createApiClient);
    } finally {
      setEntering(false);
    }
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only blocks copying and the context menu
    <div
      style={{ height: '100%' }}
      onCopy={blockCopyOutsideEditable}
      onContextMenu={blockContextMenuOutsideEditable}
    >
      {auth && !(update && updateForceFlag(update)) && (
        <div hidden={entering}>
          <AuthShell {...auth} onSwitch={root.showAuth} onEnter={enter} />
        </div>
      )}
      {(quiet || signedIn) && (
        <Suspense>
          <SignedInClient root={root} signedIn={signedIn} signingIn={signingIn} />
        </Suspense>
      )}
      {update && (
        <WaitWhileWriting isUrgent={updateForceFlag(update)}>
          <Suspense>
            <AppUpdateDialog info={update} onClose={dismissUpdate} />
          </Suspense>
        </WaitWhileWriting>
      )}
    </div>
  );
}
