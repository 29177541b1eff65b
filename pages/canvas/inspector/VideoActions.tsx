import { Button } from '../../ui/Button';
import { Menu } from '../../ui/Menu';
import { isNodeRunning } from '../document/canvasNodes';
import { useEditor } from '../editor/useEditor';
import { useRailPanel } from '../editor/useRailPanel';
import { nodeAssetRecord } from '../media/nodeMedia';
import { DisclosureButton } from './DisclosureButton';
import type { SelectedNode } from './useSelectedNode';

export type OpenVideoTools = (request: { tool: string; source: { url: string; name: string } }) => void;

export interface VideoActionsProps {
  selected: SelectedNode;
  /** The node has no media, or a save is under way. */
  isMediaBlocked: boolean;
  scriptAssistActive: boolean;
  scriptAssistDisabledReason: string;
  onToggleScriptAssist(): void;
  onOpenVideoTools?: OpenVideoTools;
}

const UNAVAILABLE = '视频处理暂不可用';

/** The toolbar's section for a video node. */
export function VideoActions(props: VideoActionsProps) {
  const { selected, isMediaBlocked, onOpenVideoTools } = props;
  const { deriveVideoNodes } = useEditor();
  const { toggle } = useRailPanel();
  const { derivativeActions: actions, request } = selected;
  const onDerive = (action: string) => void deriveVideoNodes(request.node.id, action);
  const asset = nodeAssetRecord(request.node);
  const isRunning = isNodeRunning(request.node);
  const isBlocked = isMediaBlocked || isRunning;
  const blockedReason = (isRunning && '处理中，请稍候') || (asset ? UNAVAILABLE : '暂无可处理的视频素材');

  function deriveButton(label: string, action: string, tooltip: string) {
    const isEnabled = actions[action]?.available === true && !isBlocked;
    return (
      <Button
        look="quiet"
        size="small"
        tooltip={tooltip}
        disabled={!isEnabled && (actions[action]?.reason || blockedReason)}
        onClick={() => onDerive(action)}
      >
        {label}
      </Button>
    );
  }

  const entry = (label: string, onSelect?: () => void, reason = UNAVAILABLE) => ({
    label,
    disabled: !onSelect,
    tooltip: onSelect ? undefined : reason,
    onSelect: () => onSelect?.(),
  });
  const serviceEntry = (label: string, action: string, onSelect: () => void, reason: string) =>
    entry(
      label,
      actions[action]?.available === true ? onSelect : undefined,
      actions[action]?.reason || reason,
    );
  const openTool = (tool: string) =>
    onOpenVideoTools && asset
      ? () => onOpenVideoTools({ tool, source: { url: asset.url, name: asset.name } })
      : undefined;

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
      {isBlocked ? (
        <DisclosureButton look="quiet" disabled={blockedReason}>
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
