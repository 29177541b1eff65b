import { Globe } from 'lucide-react';
import { useEffect, useMemo } from 'react';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { accountScopeOf } from '../../base/accountScope';
import { useToolOutputDir } from '../../forms/OutputDirectoryField';
import { ComposerPage } from '../../ui/ComposerPage';
import { EmptyState } from '../../ui/EmptyState';
import { HiddenHeading } from '../../ui/HiddenHeading';
import { PoseComposer } from './composer/PoseComposer';
import { PoseLibraryDialog } from './library/PoseLibraryDialog';
import styles from './PoseStudioPage.module.css';
import { createPoseWorkspace } from './store/createPoseWorkspace';
import { PoseResultsWall } from './wall/PoseResultsWall';

interface PoseStudioPageProps {
  apiClient: ApiClient;
  session: AccountSession | null;
  businessMode: BusinessMode;
  active: boolean;
}

/** A model's photo in new poses. */
export function PoseStudioPage(props: PoseStudioPageProps) {
  const accountScope = accountScopeOf(props.session);
  return (
    <>
      <HiddenHeading>模特换姿</HiddenHeading>
      {props.businessMode === 'domestic' ? (
        <PoseStudioWorkspace key={accountScope} {...props} accountScope={accountScope} />
      ) : (
        <div role="status" className={styles.closed}>
          <EmptyState alone icon={Globe} title="跨境换姿尚未开通，不会按国内业务提交" />
        </div>
      )}
    </>
  );
}

function PoseStudioWorkspace({
  apiClient,
  accountScope,
  active,
}: PoseStudioPageProps & { accountScope: string }) {
  const workspace = useMemo(
    () => createPoseWorkspace(apiClient, accountScope || 'signed-out'),
    [apiClient, accountScope],
  );
  const [outputDir, setOutputDir] = useToolOutputDir('pose_studio', 'domestic');
  // In this order: the activation may save results at once.
  useEffect(() => workspace.setOutputDir(outputDir), [workspace, outputDir]);
  useEffect(() => workspace.mount(), [workspace]);
  useEffect(() => workspace.setActive(active), [workspace, active]);

  return (
    <ComposerPage
      label="换姿设置"
      composer={
        <PoseComposer
          apiClient={apiClient}
          workspace={workspace}
          outputDir={outputDir}
          onOutputDirChange={setOutputDir}
        />
      }
    >
      <PoseResultsWall workspace={workspace} isSignedIn={accountScope !== ''} />
      {active && <PoseLibraryDialog workspace={workspace} />}
    </ComposerPage>
  );
}
