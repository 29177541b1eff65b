/*
 * Assembles a card from its title row, body, corner buttons and resize grips. While an upload or a
 * run is in progress, a message takes the place of the body and the corner buttons are gone, so
 * the text editor or preview is unmounted until the work ends. Otherwise `CardBody` chooses the
 * content by the kind of node and hands `actions` on to the media previews.
 */
import { FolderUp, Maximize2, Upload, Volume2 } from 'lucide-react';
import { memo } from 'react';
import type { CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { classNames } from '../../ui/classNames';
import { IconButton } from '../../ui/IconButton';
import { isAudioNode, isNodeRunning, nodeMediaUrl, nodeText } from '../document/canvasNodes';
import type { ResizeHandle } from '../layout/nodeSizing';
import styles from './CanvasNodeCard.module.css';
import { NodeImagePreview, NodeVideoPreview } from './NodeMediaPreview';
import { NodeTextEditor } from './NodeTextEditor';
import { NodeTitle } from './NodeTitle';

/**
 * Keep this object the same between renders. The card is memoised on it, and the previews report
 * the media size again whenever it changes.
 */
export interface CardActions {
  onSelect(): void;
  onReplaceLocal(): void;
  onReplaceAsset(): void;
  onExpandText(): void;
  onMediaDimensions(node: CanvasNode, width: number, height: number): void;
  onVideoDuration(node: CanvasNode, seconds: number): void;
}

interface CanvasNodeCardProps {
  node: CanvasNode;
  selected: boolean;
  /** The pointer or the focus is on the card. */
  engaged: boolean;
  runningLabel: string;
  /** The card receives an upload. */
  uploading: boolean;
  actions: CardActions;
}

/**
 * Each name ends up in `data-grip`, which the board reads back on a press and passes on as a
 * `ResizeHandle` without checking it.
 */
const GRIPS: readonly ResizeHandle[] = ['n', 's', 'e', 'w', 'ne', 'nw', 'se', 'sw'];

/** The content of one card. Its frame sets position and size, and the board handles presses and grips. */
export const CanvasNodeCard = memo(function CanvasNodeCard(props: CanvasNodeCardProps) {
  const { node, selected, engaged, runningLabel, uploading, actions } = props;
  // An upload counts as busy whatever the node's status, and its message wins over `runningLabel`.
  // An empty label falls back to a general one.
  const busy = uploading || isNodeRunning(node);
  return (
    <>
      <NodeTitle node={node} selected={selected} />
      <div className={classNames(styles.body, node.status === 'failed' && styles.failed)}>
        {busy ? (
          <div className={styles.running}>
            <span className={styles.dots} aria-hidden>
              <i />
              <i />
              <i />
            </span>
            {uploading ? '素材上传中…' : runningLabel || '正在生成…'}
          </div>
        ) : (
          <CardBody node={node} actions={actions} />
        )}
      </div>
      {engaged && !busy && (
        <div className={styles.corner}>
          {node.type === 'markdown' ? (
            <IconButton icon={Maximize2} label="展开编辑" size="small" onClick={actions.onExpandText} />
          ) : (
            <>
              <IconButton
                icon={Upload}
                label="从本地上传"
                size="small"
                tooltipSide="right"
                onClick={actions.onReplaceLocal}
              />
              <IconButton
                icon={FolderUp}
                label="从资产库选择"
                size="small"
                tooltipSide="right"
                onClick={actions.onReplaceAsset}
              />
            </>
          )}
        </div>
      )}
      {selected && GRIPS.map((grip) => <div key={grip} className={styles.grip} data-grip={grip} />)}
    </>
  );
});

/**
 * Audio is tested first because `isAudioNode` decides it, not a comparison of `type`. Whatever is
 * neither audio, markdown nor video gets the image preview.
 */
function CardBody({ node, actions }: { node: CanvasNode; actions: CardActions }) {
  if (isAudioNode(node)) {
    return (
      <div className={styles.audio}>
        <Volume2 aria-hidden />
        {node.title || '音频'}
      </div>
    );
  }
  if (node.type === 'markdown') {
    return <NodeTextEditor nodeId={node.id} text={nodeText(node)} />;
  }
  const url = nodeMediaUrl(node);
  const Preview = node.type === 'video' ? NodeVideoPreview : NodeImagePreview;
  // The key discards the size, failure and playing state of the previous address, which would
  // otherwise be applied to the new media.
  return <Preview key={url} node={node} url={url} actions={actions} />;
}
