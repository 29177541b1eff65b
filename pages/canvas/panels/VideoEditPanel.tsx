import { useState } from 'react';
import { useSelector } from '../../base/useSelector';
import { settledPrice } from '../../forms/price/Price';
import { Button } from '../../ui/Button';
import { isNodeBusy, isVideoNode, nodeDownloadUrl } from '../document/canvasNodes';
import { useEditor } from '../editor/useEditor';
import { FloatingPanel, PanelMessage } from './FloatingPanel';
import { type GridChoice, VideoEditRow } from './VideoEditRow';
import styles from './videoPanels.module.css';

/** Lists the video cards with what the service can derive from each. */
export function VideoEditPanel({ onClose }: { onClose(): void }) {
  const { concats, document, state, media, selection, deriveVideoNodes } = useEditor();
  const videos = useSelector(document, ({ nodes }) => nodes.filter(isVideoNode));
  const actions = useSelector(document, ({ models }) => models?.derivatives?.actions) ?? {};
  const uploadingNodeIds = useSelector(media, (current) => current.uploadingNodeIds);
  const [grid, setGrid] = useState<GridChoice>({ openNodeId: '', count: 1, timestamps: false });
  const isBusy = (node: (typeof videos)[number]) => uploadingNodeIds.includes(node.id) || isNodeBusy(node);

  function concatObstacle(): string {
    const { available, reason } = actions.video_concat ?? {};
    if (available !== true) return reason || '视频拼接暂不可用';
    const hasSource = videos.some((node) => nodeDownloadUrl(node) && !isBusy(node));
    return hasSource ? '' : reason || '请等待处理完成或添加可用视频素材';
  }

  return (
    <FloatingPanel title="剪辑" className={styles.panel} onClose={onClose}>
      <div className={styles.body}>
        {videos.length === 0 && <PanelMessage>画布上还没有视频节点</PanelMessage>}
        {videos.map((node) => (
          <VideoEditRow
            key={node.id}
            node={node}
            isBusy={isBusy(node)}
            actions={actions}
            grid={grid}
            onGridChange={(changes) => setGrid({ ...grid, ...changes })}
            onFocus={() => selection.selectNode(node.id)}
            onDerive={(action, params) => {
              onClose();
              void deriveVideoNodes(node.id, action, params);
            }}
          />
        ))}
      </div>
      <div className={styles.foot}>
        <Button
          wide
          tooltip="选择视频片段进行拼接"
          disabled={concatObstacle()}
          onClick={() => {
            concats.open();
            state.setState({ panel: 'concat' });
          }}
        >
          拼接视频
        </Button>
        <p className={styles.note}>
          {settledPrice.note}。功能按服务器当前能力开放。已受理的任务暂不支持停止。
        </p>
      </div>
    </FloatingPanel>
  );
}
