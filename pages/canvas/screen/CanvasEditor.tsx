import type { ReactNode } from 'react';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { CanvasAgentHandoff } from '../../../contracts/values/CanvasAgentHandoff';
import type { ApiClient } from '../../api/ApiClient';
import { useSelector } from '../../base/useSelector';
import { useToolOutputDir } from '../../forms/OutputDirectoryField';
import { Theme } from '../../ui/Theme';
import { Board } from '../board/Board';
import { MultiSelectionTools } from '../board/MultiSelection';
import { EditorContext, useEditor } from '../editor/useEditor';
import { useOpenEditor } from '../editor/useOpenEditor';
import { SelectedNodeTools, type SelectedNodeToolsProps } from '../inspector/SelectedNodeTools';
import { NodeAssetPicker } from '../panels/AssetPickerDialog';
import { RailPanels } from '../panels/RailPanels';
import { InsertMenuAtPoint, NodeContextMenu } from './BoardMenus';
import styles from './CanvasEditor.module.css';
import { EditorStatus } from './EditorStatus';
import { EditorTopBar } from './EditorTopBar';
import { EmptyBoardPrompt } from './EmptyBoardPrompt';
import { ExpandedTextEditor } from './ExpandedTextEditor';
import { Rail } from './Rail';
import { useColorMode } from './useColorMode';
import { useShortcuts } from './useShortcuts';
import { ViewportDock } from './ViewportDock';

export interface CanvasEditorProps extends SelectedNodeToolsProps {
  apiClient: ApiClient;
  canvasId: string;
  title: string;
  businessMode: BusinessMode;
  /** False while another page is shown. */
  active?: boolean;
  onBack: () => void;
  onCreate: () => void;
  /** Gets the title as it is shown. */
  onRemove: (title: string) => void;
  onQuotaChanged?: () => void;
  onOpenAgent?: (handoff: CanvasAgentHandoff) => void;
  /** Dialogs of the page, which take the editor's colours. */
  children?: ReactNode;
}

/** The screen of one canvas: the board, and the controls that float over it. */
export function CanvasEditor(props: CanvasEditorProps) {
  const { apiClient, canvasId, businessMode, onQuotaChanged, active = true } = props;
  const [outputDir] = useToolOutputDir('canvas', businessMode);
  const editor = useOpenEditor(apiClient, canvasId, { businessMode, onQuotaChanged, outputDir });
  const colorMode = useColorMode();
  useShortcuts(editor, active);

  return (
    <EditorContext value={editor}>
      <Theme name={colorMode.mode} className={styles.page}>
        <div className={styles.editor} data-canvas-color-mode={colorMode.mode}>
          <EditorTopBar {...props} colorMode={colorMode} />
          <Rail />
          <RailPanels />
          <Board />
          <EmptyBoard />
          <MultiSelectionTools />
          <SelectedNodeTools session={props.session} onOpenVideoTools={props.onOpenVideoTools} />
          <ViewportDock colorMode={colorMode} />
          <EditorStatus />
          <InsertMenuAtPoint />
          <NodeContextMenu />
          <NodeAssetPicker />
          <ExpandedTextEditor />
          {props.children}
        </div>
      </Theme>
    </EditorContext>
  );
}

function EmptyBoard() {
  const { document, state } = useEditor();
  const isEmpty = useSelector(
    document,
    ({ nodes, loading, workspace }) => workspace && !loading && nodes.length === 0,
  );
  return isEmpty && <EmptyBoardPrompt onOpenInsertMenu={() => state.setState({ insertMenu: 'rail' })} />;
}
