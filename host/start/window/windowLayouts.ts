/** The login screen's small window and the workspace's large one. */
export type WindowMode = 'auth' | 'workspace';

const auth = { size: { width: 600, height: 740 }, minimum: { width: 580, height: 700 } };
const workspaceMinimum = { width: 1100, height: 720 };

export const windowLayouts = {
  darwin: { auth, workspace: { size: { width: 1440, height: 960 }, minimum: workspaceMinimum } },
  others: { auth, workspace: { size: { width: 1440, height: 900 }, minimum: workspaceMinimum } },
};
