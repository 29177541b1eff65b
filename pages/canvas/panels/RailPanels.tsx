import { BRIEF_NOTICE_MS } from '../editor/editorState';
import { useEditor } from '../editor/useEditor';
import { useRailPanel } from '../editor/useRailPanel';
import { HistoryAssetsPanel } from './HistoryAssetsPanel';
import { TemplateLibraryPanel } from './TemplateLibraryPanel';
import { VideoConcatPanel } from './VideoConcatPanel';
import { VideoEditPanel } from './VideoEditPanel';

/** The open panel. Each keeps its state only while it is open. */
export function RailPanels() {
  const { document, media, notify } = useEditor();
  const { panel, close } = useRailPanel();
  if (panel === 'edit') return <VideoEditPanel onClose={close} />;
  if (panel === 'concat') return <VideoConcatPanel onClose={close} />;
  if (panel === 'history') {
    return (
      <HistoryAssetsPanel
        onClose={close}
        onUseAsset={media.placeHistoryAsset}
        onDownloadAssets={media.downloadAssets}
      />
    );
  }
  if (panel !== 'template') return null;
  return (
    <TemplateLibraryPanel
      apiClient={document.apiClient}
      onClose={close}
      onUseTemplate={({ name }) => {
        close();
        notify(`已选择模版「${name}」`, BRIEF_NOTICE_MS);
      }}
    />
  );
}
