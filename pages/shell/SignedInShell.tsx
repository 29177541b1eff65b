import { useSelector } from '../base/useSelector';
import { FirstPictures } from './home/FirstPictures';
import { LostTasksNotice } from './LostTasksNotice';
import type { Shell, SignedIn } from './Shell';
import type { SignedInService } from './services/SignedInService';
import { signedInServices } from './signedInServices';
import { Announcements } from './workbench/Announcements';
import { Workbench } from './workbench/Workbench';

interface SignedInShellProps {
  shell: Shell;
  signedIn: SignedIn | null;
  /** Whether the sign-in screen is shown. An earlier login can still be active. */
  signingIn: boolean;
}

/** The workbench, and the services that run while somebody is signed in. */
export function SignedInShell({ shell, signedIn, signingIn }: SignedInShellProps) {
  const generation = signedIn?.scope.generation;
  return (
    <>
      {signedIn &&
        Object.entries(signedInServices).map(([name, useService]) => (
          <RunService
            key={`${generation}:${name}`}
            useService={useService}
            shell={shell}
            signedIn={signedIn}
          />
        ))}
      {signingIn ? (
        <FirstPictures />
      ) : (
        signedIn && <Workbench key={generation} shell={shell} signedIn={signedIn} />
      )}
      {signedIn && !signingIn && <Announcements />}
      {signedIn && !signingIn && <LostTasksNotice key={`${generation}:lost`} />}
    </>
  );
}

function RunService({
  useService,
  shell,
  signedIn,
}: {
  useService: SignedInService;
  shell: Shell;
  signedIn: SignedIn;
}) {
  const { account } = signedIn;
  const session = useSelector(account, (state) => state.session);
  useService({ ...signedIn, session, shell });
  return null;
}
