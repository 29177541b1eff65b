import { useEffect, useSyncExternalStore } from 'react';
import type { AccountSession } from '../api/AccountSession';
import { wait } from '../api/wait';
import { AuthShell } from './AuthShell';
import { blockContextMenuOutsideEditable, blockCopyOutsideEditable } from './editableTargets';
import { FirstPictures } from './FirstPictures';
import type { Shell, SignedIn } from './Shell';
import { type SignedInService, signedInServices } from './signedInServices';
import { Workbench } from './Workbench';

/** Everything on screen: the sign-in screen or the workbench, and what runs beside them. */
export function ClientShell({ shell }: { shell: Shell }) {
  const { auth, signedIn } = useSyncExternalStore(shell.subscribe, shell.getState);
  const signingIn = auth !== null;
  const accessToken = signedIn?.account.getState().session.access_token ?? '';

  useEffect(() => {
    orvanta.setWindowMode(signingIn ? 'auth' : 'workspace').catch(() => {});
  }, [signingIn]);
  useEffect(() => {
    orvanta.setHotCollectorBridgeSession({ accessToken }).catch(() => {});
  }, [accessToken]);

  const enter = async (session: AccountSession) => {
    // The window grows first: the workbench would be seen squeezed into the small one, and drawn twice.
    await Promise.race([orvanta.setWindowMode('workspace').catch(() => {}), wait(500)]);
    shell.signIn(session);
  };

  const generation = signedIn?.scope.generation;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only keeps texts and pictures where they are
    <div
      style={{ height: '100%' }}
      onCopy={blockCopyOutsideEditable}
      onContextMenu={blockContextMenuOutsideEditable}
    >
      {signedIn &&
        Object.entries(signedInServices).map(([name, useService]) => (
          <RunService key={`${generation}:${name}`} useService={useService} signedIn={signedIn} />
        ))}
      {auth ? (
        <>
          <AuthShell
            key={`${auth.view}:${auth.phone}:${auth.notice.text}`}
            {...auth}
            onSwitch={shell.showAuth}
            onEnter={enter}
          />
          <FirstPictures />
        </>
      ) : (
        signedIn && <Workbench key={generation} shell={shell} signedIn={signedIn} />
      )}
    </div>
  );
}

function RunService({ useService, signedIn }: { useService: SignedInService; signedIn: SignedIn }) {
  const { account } = signedIn;
  const session = useSyncExternalStore(account.subscribe, () => account.getState().session);
  useService({ ...signedIn, session });
  return null;
}
