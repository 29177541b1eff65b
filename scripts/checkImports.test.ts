/*
 * Pins what refusalOf answers for pairs of importing and imported paths: null where the import is
 * allowed, otherwise a piece of the advice. The paths are plain strings, so no file has to exist.
 */
import { expect, it } from 'vitest';
import { refusalOf } from './checkImports.mjs';

// Folders on one layer refuse each other, as video and pose do, and the advice lists the layers
// below, nearest first. From the lowest layer just contracts remains. Bridge and cloud share a
// layer too but are exempt as acquainted. host/main.ts lies in no subfolder and so has no layer to
// keep. Two files under pages/tasks are judged by the layers inside that folder.
it.each([
  ['contracts/values/points.ts', 'contracts/errors/codes.ts', null],
  ['contracts/values/points.ts', 'host/files/replaceFile.ts', 'pass the value in'],
  ['desktop/windows/Window.ts', 'host/bridge/HostContext.ts', 'let the host pass it in'],
  ['desktop/windows/Window.ts', 'contracts/values/ids.ts', 'let the host pass it in'],
  ['host/results/save.ts', 'pages/tasks/store.ts', 'into contracts/'],
  ['service/main.ts', 'contracts/values/ids.ts', 'shares no code'],
  ['host/results/save.ts', 'host/files/replaceFile.ts', null],
  ['host/files/replaceFile.ts', 'host/results/save.ts', 'moves down: into contracts'],
  ['host/video/cut.ts', 'host/pose/assets.ts', 'into host/assets, host/results'],
  ['host/cloud/log.ts', 'host/bridge/HostContext.ts', null],
  ['host/main.ts', 'host/start/startHost.ts', null],
  ['pages/workbench/screens/poseScreens.ts', 'pages/pose/PoseStudioPage.tsx', null],
  ['pages/pose/PoseStudioPage.tsx', 'pages/canvas/CanvasStudioPage.tsx', 'into pages/templates, pages/forms'],
  ['pages/canvas/CanvasStudioPage.tsx', 'pages/pose/PoseStudioPage.tsx', null],
  ['pages/canvas/CanvasStudioPage.tsx', 'pages/agents/AgentsPage.tsx', 'moves down'],
  ['pages/base/wait.ts', 'pages/api/ApiClient.ts', 'into contracts'],
  ['pages/library/MediaSourcePicker.tsx', 'pages/forms/PromptComposer.tsx', 'into pages/tasks, pages/api'],
  ['pages/ui/Button.tsx', 'pages/api/ApiClient.ts', 'into contracts'],
  ['pages/newcomer/Page.tsx', 'pages/ui/Button.tsx', 'Give pages/newcomer its layer'],
  ['pages/tasks/records/store.ts', 'pages/tasks/saving/saveResults.ts', 'moves down'],
  ['pages/tasks/saving/saveResults.ts', 'pages/tasks/records/store.ts', null],
  ['pages/tasks/legacy/follow.ts', 'pages/tasks/generation-v2/journal.ts', 'into pages/tasks/saving'],
  ['pages/tasks/records/store.ts', 'pages/api/ApiClient.ts', null],
  ['contracts/values/points.test.ts', 'service/prices.json', null],
])('%s imports %s: %s', (from, to, refusal) => {
  // Null needs its own check, because toContain works on texts; matching a piece leaves the rest
  // of the advice free to change.
  if (refusal === null) expect(refusalOf(from, to)).toBeNull();
  else expect(refusalOf(from, to)).toContain(refusal);
});
