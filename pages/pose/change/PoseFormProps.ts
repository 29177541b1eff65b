import type { PoseWorkspace } from './store/createPoseWorkspace';
import type { PoseState } from './store/PoseState';

/** A part of the composer or the dialog: its parent subscribes, and hands the state down. */
export interface PoseFormProps {
  workspace: PoseWorkspace;
  state: PoseState;
}
