import { lazy, Suspense, useEffect, useState, useSyncExternalStore } from 'react';
import type { AccountSession } from '../api/AccountSession';
import { wait } from '../api/wait';
import { AuthShell } from './AuthShell';
import { blockContextMenuOutsideEditable, blockCopyOutsideEditable } from './editableTargets';
import type { Shell } from './Shell';

/** Most of the client. The sign-in screen is there sooner without it. */
const loadSignedInShell = async () => (await import('./SignedInShell')).SignedInShell;
const SignedInShell = lazy(async () => ({ default: await loadSignedInShell() }));

/** Everything on screen: the sign-in screen or the workbench, and what runs beside them. */
export function ClientShell({ shell }: { shell: Shell }) {
  const { auth, signedIn } = useSyncExternalStore(shell.subscribe, shell.getState);
  const signingIn = auth !== null;
  const accessToken = signedIn?.account.getState().session.access_token ?? '';
  const [quiet, setQuiet] = useState(false);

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
    // The window grows first: the workbench would be seen squeezed into the small one, and drawn twice.
    const grown = orvanta.setWindowMode('workspace').catch(() => {});
    await Promise.all([Promise.race([grown, wait(500)]), loadSignedInShell()]);
    shell.signIn(session);
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only keeps texts and pictures where they are
    <div
      style={{ height: '100%' }}
      onCopy={blockCopyOutsideEditable}
      onContextMenu={blockContextMenuOutsideEditable}
    >
      {auth && (
        <AuthShell
          key={`${auth.view}:${auth.phone}:${auth.notice.text}`}
          {...auth}
          onSwitch={shell.showAuth}
          onEnter={enter}
        />
      )}
      {(quiet || signedIn) && (
        <Suspense>
          <SignedInShell shell={shell} signedIn={signedIn} signingIn={signingIn} />
        </Suspense>
      )}
    </div>
  );
}
