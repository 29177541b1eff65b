import { notePress } from '../../base/pressSeries';
import { useSelector } from '../../base/useSelector';
import { settledPrice } from '../../forms/price/Price';
import { Button } from '../../ui/Button';
import { Menu } from '../../ui/Menu';
import { onFirstClick } from '../../ui/onFirstClick';
import { isNodeBusy } from '../document/canvasNodes';
import { useEditor } from '../editor/useEditor';
import { useRailPanel } from '../editor/useRailPanel';
import { nodeAssetRecord } from '../media/nodeMedia';
import { actionObstacle } from '../video/actionObstacle';
import { DisclosureButton } from './DisclosureButton';
import type { SelectedNode } from './useSelectedNode';

export type OpenVideoTools = (request: { tool: string; source: { url: string; name: string } }) => void;

export interface VideoActionsProps {
  selected: SelectedNode;
  scriptAssistActive: boolean;
  scriptAssistDisabledReason: string;
  onToggleScriptAssist(): void;
  onOpenVideoTools?: OpenVideoTools;
}

const UNAVAILABLE = '视频处理暂不可用';

/** The toolbar's section for a video node. */
export function VideoActions(props: VideoActionsProps) {
  const { selected, onOpenVideoTools } = props;
  const { deriveVideoNodes, media } = useEditor();
  const { toggle } = useRailPanel();
  const { derivativeActions: actions, request } = selected;
  const { node } = request;
  const asset = nodeAssetRecord(node);
  const isMediaInUse = useSelector(
    media,
    ({ saving, uploadingNodeIds }) => saving || uploadingNodeIds.includes(node.id),
  );
  const isBusy = isMediaInUse || isNodeBusy(node);
  const onDerive = (action: string) => void deriveVideoNodes(node.id, action);

  const deriveButton = (label: string, action: string, tooltip: string) => (
    <Button
      look="quiet"
      size="small"
      tooltip={`${tooltip}，${settledPrice.note}`}
      disabled={actionObstacle(actions[action], node, isBusy)}
      onClickCapture={notePress}
      // The toolbar of a card that reaches above the window appears under the pointer that has selected it.
      onClick={onFirstClick(() => onDerive(action))}
    >
      {label}
    </Button>
  );

  const entry = (label: string, onSelect?: () => void, reason = UNAVAILABLE) => ({
    label,
    disabled: !onSelect,
    tooltip: onSelect ? undefined : reason,
    onSelect: () => onSelect?.(),
  });
  function serviceEntry(label: string, action: string, onSelect: () => void, unavailable: string) {
    const obstacle = actionObstacle(actions[action], node, isBusy, unavailable);
    return entry(label, obstacle ? undefined : onSelect, obstacle);
  }
  const openTool = (tool: string) =>
    onOpenVideoTools && asset
      ? () => onOpenVideoTools({ tool, source: { url: asset.url, name: asset.name } })
      : undefined;

  const menuObstacle = actionObstacle({ available: true }, node, isBusy);

  return (
    <>
      {deriveButton('脚本拆解', 'video_script_breakdown', '把这个视频拆成脚本')}
      <Button
        look="quiet"
        size="small"
        tooltip="打开智能编导"
        aria-pressed={props.scriptAssistActive}
        disabled={props.scriptAssistDisabledReason}
        onClick={props.onToggleScriptAssist}
      >
        智能编导
      </Button>
      {deriveButton('视频抽帧', 'video_keyframe_grid', '每秒抽一帧，拼成一张大图')}
      {deriveButton(
        '按镜头拆分',
        'video_shot_clips',
        '识别画面切点，每个镜头生成一张视频卡片并保留原声；渐变转场可能无法识别',
      )}
      {menuObstacle ? (
        <DisclosureButton look="quiet" disabled={menuObstacle}>
          视频处理
        </DisclosureButton>
      ) : (
        <Menu
          trigger={<DisclosureButton look="quiet">视频处理</DisclosureButton>}
          entries={[
            serviceEntry('剪辑', 'video_trim', () => toggle('edit'), '当前裁剪能力未开通'),
            entry('裁剪'),
            serviceEntry(
              '音视频分离',
              'video_audio_separate',
              () => onDerive('video_audio_separate'),
              '当前音轨分离能力未开通',
            ),
            entry('画质增强', openTool('enhance_fast'), '请从视频创作打开视频处理'),
            entry('字幕擦除', openTool('erase_standard'), '请从视频创作打开字幕擦除'),
            entry('去水印'),
            entry('换音色'),
            entry('动作提取'),
          ]}
        />
      )}
    </>
  );
}
