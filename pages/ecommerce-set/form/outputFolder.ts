import {
  defaultOutputDir,
  defaultOutputRootChangeEvent,
  initialOutputDir,
  rememberOutputDir,
} from '../../api/outputFolders';
import { selectFolder } from '../../api/selectFolder';
import { surroundings } from '../../base/surroundings';
import { SET_PAGE } from '../records/setRecords';
import type { SetDesigner } from '../state/SetDesigner';

export async function chooseSetOutputFolder(designer: SetDesigner): Promise<void> {
  const isCurrent = designer.beginOperation();
  const outputDir = await selectFolder(designer.state.outputDir);
  if (!outputDir || !isCurrent()) return;
  rememberOutputDir(SET_PAGE, designer.businessMode, outputDir);
  designer.edit({ outputDir });
}

/** Shows the page's folder, now and whenever the default root changes. Returns its stop. */
export function followOutputFolder(designer: SetDesigner): () => void {
  const { businessMode } = designer;
  const show = () => designer.edit({ outputDir: initialOutputDir(SET_PAGE, businessMode) });
  const showHostDefault = (root: string) => {
    if (!designer.state.outputDir)
      designer.set({ outputDir: defaultOutputDir(SET_PAGE, businessMode, root) });
  };
  show();
  if (!designer.state.outputDir) globalThis.orvanta?.getDefaultOutputRoot().then(showHostDefault, () => {});
  const { events } = surroundings;
  events.addEventListener(defaultOutputRootChangeEvent, show);
  return () => events.removeEventListener(defaultOutputRootChangeEvent, show);
}
