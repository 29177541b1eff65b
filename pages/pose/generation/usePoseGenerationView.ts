/*
 * Gives the form one view of a workspace and its two runners. Either runner being busy locks the
 * form, whichever model is chosen, and the tasks of both are merged into one pending list.
 */
import { useSelector } from '../../base/useSelector';
import { isGoingOn } from '../BatchRunners';
import type { PoseGenerationWorkspace } from './PoseGenerationWorkspace';

/** The state of a workspace together with that of its runners. */
export function usePoseGenerationView(workspace: PoseGenerationWorkspace) {
  const state = useSelector(workspace);
  const v2 = useSelector(workspace.runners.v2);
  const legacy = useSelector(workspace.runners.legacy);
  const { model } = state.draft.settings;
  // The v2 message shows only for its own model and while it has text; otherwise the legacy one is
  // taken, even if empty. A message of the workspace goes before both.
  const runner = model === 'image_gpt_2_5' && v2.message.text ? v2 : legacy;
  return {
    ...state,
    locked: state.activity !== 'idle' || v2.busy || legacy.busy,
    capability: workspace.runners.capabilityOf(model),
    pending: [...v2.pending, ...legacy.pending].filter(isGoingOn),
    message: state.message.text
      ? state.message
      : { ...runner.message, text: runner.message.text.replaceAll('换装', '图片') },
  };
}

export interface PoseFormProps {
  workspace: PoseGenerationWorkspace;
  view: ReturnType<typeof usePoseGenerationView>;
}
