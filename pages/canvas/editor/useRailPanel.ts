import { useSelector } from '../../base/useSelector';
import type { RailPanel } from './editorState';
import { useEditor } from './useEditor';

/** At most one panel is open beside the rail. */
export function useRailPanel() {
  const { state } = useEditor();
  const panel = useSelector(state, (current) => current.panel);
  return {
    panel,
    toggle: (name: RailPanel) => state.setState({ panel: panel === name ? null : name }),
    close: () => state.setState({ panel: null }),
  };
}
