import { LayoutGrid, MapIcon, Minus, Moon, Plus, Sun } from 'lucide-react';
import { useSelector } from '../../base/useSelector';
import { Button } from '../../ui/Button';
import { classNames } from '../../ui/classNames';
import { IconButton } from '../../ui/IconButton';
import floating from '../editor/floating.module.css';
import { useEditor } from '../editor/useEditor';
import { ZOOM_STEP } from '../geometry/boardGeometry';
import { CanvasMinimap } from './CanvasMinimap';
import type { ColorModeControl } from './useColorMode';
import { useMinimapOpen } from './useMinimapOpen';
import styles from './ViewportDock.module.css';

/** Minimap, automatic layout, colour mode and zoom, in the bottom-left corner. */
export function ViewportDock({ colorMode }: { colorMode: ColorModeControl }) {
  const { document, view, arrangement } = useEditor();
  const minimap = useMinimapOpen();
  const isEmpty = useSelector(document, (state) => state.nodes.length === 0);
  const { running, restorePositions } = useSelector(arrangement);
  const dark = colorMode.mode === 'dark';

  return (
    <div className={styles.dock} data-floating>
      {minimap.open && <CanvasMinimap />}
      {running && (
        <div className={classNames(floating.pill, styles.question, styles.late)} role="status">
          <span>正在整理卡片…</span>
          <Button look="quiet" size="small" onClick={arrangement.stop}>
            停止
          </Button>
        </div>
      )}
      {!running && restorePositions && (
        <div className={classNames(floating.pill, styles.question)} role="status">
          <span>是否保留此次整理结果？</span>
          <Button look="quiet" size="small" onClick={arrangement.restoreArrange}>
            还原
          </Button>
          <Button size="small" onClick={arrangement.keepArrange}>
            保留
          </Button>
        </div>
      )}
      <div className={classNames(floating.pill, styles.bar)}>
        <IconButton
          size="small"
          icon={MapIcon}
          label="小地图"
          aria-pressed={minimap.open}
          onClick={minimap.toggle}
        />
        <IconButton
          size="small"
          icon={LayoutGrid}
          label="自动整理卡片"
          disabled={isEmpty}
          busy={running}
          onClick={() => arrangement.arrangeNodes()}
        />
        <IconButton
          size="small"
          icon={dark ? Moon : Sun}
          label={dark ? '深色模式' : '浅色模式'}
          onClick={colorMode.toggle}
        />
        <span className={floating.divider} />
        <IconButton
          size="small"
          icon={Minus}
          label="缩小"
          onClick={() => view.zoomAroundCenter(1 / ZOOM_STEP)}
        />
        <ZoomLabel />
        <IconButton size="small" icon={Plus} label="放大" onClick={() => view.zoomAroundCenter(ZOOM_STEP)} />
        <Button look="quiet" size="small" onClick={view.reset}>
          重置
        </Button>
      </div>
    </div>
  );
}

function ZoomLabel() {
  const percent = useSelector(useEditor().document, (state) => Math.round(state.viewport.zoom * 100));
  return <span className={styles.zoom}>{percent}%</span>;
}
