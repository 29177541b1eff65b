import { useSelector } from '../base/useSelector';
import { forgetWhenFull } from '../base/writeIfRoom';
import { forgetFinishedWork } from '../forms/batch/forgetFinishedWork';
import { Announcements } from './frame/Announcements';
import { Workbench } from './frame/Workbench';
import { FirstPictures } from './home/FirstPictures';
import { LostTasksNotice } from './LostTasksNotice';
import type { RootStore, SignedIn } from './RootStore';
import type { SignedInService } from './services/SignedInService';
import { signedInServices } from './signedInServices';

interface SignedInClientProps {
  root: RootStore;
  signedIn: SignedIn | null;
  /** Whether the sign-in screen is shown. An earlier login can still be active. */
  signingIn: boolean;
}

forgetWhenFull(forgetFinishedWork);

/** The workbench, and the services that run while somebody is signed in. */
export function SignedInClient({ root, signedIn, signingIn }: SignedInClientProps) {
  const generation = signedIn?.scope.generation;
  return (
    <>
      {signedIn &&
        Object.entries(signedInServices).map(([name, useService]) => (
          <RunService key={`${generation}:${name}`} useService={useService} root={root} signedIn={signedIn} />
        ))}
      {signingIn ? (
        <FirstPictures />
      ) : (
        signedIn && <Workbench key={generation} root={root} signedIn={signedIn} />
      )}
      {signedIn && !signingIn && <Announcements />}
      {signedIn && !signingIn && <LostTasksNotice key={`${generation}:lost`} />}
    </>
  );
}

function RunService({
  useService,
  root,
  signedIn,
}: {
  useService: SignedInService;
  root: RootStore;
  signedIn: SignedIn;
}) {
  const { account } = signedIn;
  const session = useSelector(account, (state) => state.session);
  useService({ ...signedIn, session, root });
  return null;
}
