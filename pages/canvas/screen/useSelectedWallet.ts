import type { Wallet } from '../../../contracts/values/points';
import { useSelector } from '../../base/useSelector';
import { useEditor } from '../editor/useEditor';

/** The wallet that pays for the selected card. */
export function useSelectedWallet(): Wallet {
  const { document } = useEditor();
  return useSelector(document, ({ selectedId }) => {
    const node = document.findNode(selectedId);
    // Pictures and texts that are made from a video cost the same points as videos.
    return node?.type === 'video' || node?.editor_state.canvas_derivative_spec ? 'video' : 'image';
  });
}
