/*
 * Switches between the list of canvases and the editor, depending on whether the list store has an
 * open canvas. The store is created here and handed to the views, whose callbacks change it; the
 * selection then renders the page anew. The question about a removal is rendered in both views, so
 * it can be asked from either. While a canvas is open on the active page, a flag on the body gives
 * it the whole window.
 */
import { useLayoutEffect, useMemo, useState } from 'react';
import type { BusinessMode } from '../../contracts/values/businessMode';
import type { CanvasAgentHandoff } from '../../contracts/values/CanvasAgentHandoff';
import type { AccountSession } from '../api/AccountSession';
import type { ApiClient } from '../api/ApiClient';
import { useSelector } from '../base/useSelector';
import { HiddenHeading } from '../ui/HiddenHeading';
import type { OpenVideoTools } from './inspector/VideoActions';
import { CanvasList } from './list/CanvasList';
import styles from './list/CanvasList.module.css';
import { createCanvasList } from './list/createCanvasList';
import { RemovalQuestion } from './list/RemovalQuestion';
import { Tutorials } from './list/Tutorials';
import { CanvasEditor } from './screen/CanvasEditor';

interface CanvasStudioPageProps {
  apiClient: ApiClient;
  session: AccountSession;
  businessMode: BusinessMode;
  active?: boolean;
  onTaskSettled?: () => void;
  onOpenVideoTools?: OpenVideoTools;
  onOpenAgent?: (handoff: CanvasAgentHandoff) => void;
}

/** The list of canvases, or the editor of the open one. */
export function CanvasStudioPage(props: CanvasStudioPageProps) {
  const { apiClient, session, businessMode, active = true } = props;
  // A new client gets a new list, and the open canvas is read from that one.
  const list = useMemo(() => createCanvasList(apiClient), [apiClient]);
  const openCanvas = useSelector(list, (state) => state.openCanvas);
  // Kept here rather than in the tutorials, which unmount while a canvas is open, so that the
  // choice is still there on return.
  const [showsTutorials, setShowsTutorials] = useState(true);
  // A page that is not active must not claim the window, even if it still has an open canvas.
  const isFullWindow = active && openCanvas !== null;

  // The workbench hides its bars while the body has this flag.
  useLayoutEffect(() => {
    if (!isFullWindow) return;
    document.body.dataset.canvasFullBleed = 'true';
    // Runs when the canvas closes, when the page becomes inactive and when it unmounts; otherwise
    // the bars would stay hidden on other pages.
    return () => {
      delete document.body.dataset.canvasFullBleed;
    };
  }, [isFullWindow]);

  // Must stay below the hooks, which React needs in the same order on each render. The key gives
  // each canvas an editor of its own, so no component state passes from one to another.
  if (openCanvas) {
    return (
      <CanvasEditor
        key={openCanvas.id}
        apiClient={apiClient}
        session={session}
        businessMode={businessMode}
        active={active}
        canvasId={openCanvas.id}
        title={openCanvas.title}
        onBack={list.close}
        onCreate={() => {
          list.close();
          void list.create();
        }}
        onRemove={(title) => list.askToRemove({ id: openCanvas.id, title })}
        onQuotaChanged={props.onTaskSettled}
        onOpenAgent={props.onOpenAgent}
        onOpenVideoTools={props.onOpenVideoTools}
      >
        <RemovalQuestion list={list} />
      </CanvasEditor>
    );
  }
  return (
    <div className={styles.page}>
      <HiddenHeading>创作画布</HiddenHeading>
      <CanvasList list={list} />
      <RemovalQuestion list={list} />
      <Tutorials isExpanded={showsTutorials} onToggle={() => setShowsTutorials(!showsTutorials)} />
    </div>
  );
}
