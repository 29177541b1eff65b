import { TextCursorInput, Video } from 'lucide-react';
import { type MouseEvent, useId, useRef, useState } from 'react';
import { notePress } from '../../base/pressSeries';
import { settledPrice } from '../../forms/price/Price';
import { Button } from '../../ui/Button';
import { IconButton } from '../../ui/IconButton';
import { Picture } from '../../ui/Picture';
import { Popover } from '../../ui/Popover';
import { StatusLine } from '../../ui/StatusLine';
import { isVideoNode, nodeDownloadUrl, nodeMediaUrl } from '../document/canvasNodes';
import { hasTextSource } from '../models/generationSources';
import { isSchemaModel, modelPriceLabel } from '../models/modelRoutes';
import { DisclosureButton } from './DisclosureButton';
import { GenerationSettings } from './GenerationSettings';
import { ModelList } from './ModelList';
import list from './ModelList.module.css';
import styles from './NodeInspector.module.css';
import { type NodeRequest, settingsForModel } from './nodeRequest';
import type { SelectedNode } from './useSelectedNode';

const MOST_REFERENCES_SHOWN = 8;
const REPLACED_PICTURE = '会替换现有图片，不参考它；参考请用「+ 参考图」。';
const REPLACED_VIDEO = '会替换现有视频，不参考它。';

/** The instruction, references, model and settings of the selected node, with the button that generates it. */
export function NodeInspector({
  selected,
  startsWriting,
}: {
  selected: SelectedNode;
  startsWriting: boolean;
}) {
  const { request, phase } = selected;
  const { node, model, sources, problem } = request;
  const isVideo = node.type === 'video';
  const isLocked = phase === 'submitting';
  const instruction = useRef<HTMLTextAreaElement>(null);
  const subject = isVideo ? '视频生成' : '图片生成';

  return (
    <fieldset className={styles.panel} aria-label={subject} data-area="form">
      <div className={styles.head}>
        <References request={request} />
        <IconButton
          size="small"
          icon={TextCursorInput}
          label="聚焦指令输入"
          disabled={isLocked}
          onClick={() => instruction.current?.focus()}
        />
        <GenerationSkillMenu isVideo={isVideo} disabled={isLocked} />
      </div>
      <textarea
        ref={instruction}
        // biome-ignore lint/a11y/noAutofocus: the user has just asked to write it
        autoFocus={startsWriting}
        className={styles.instruction}
        aria-label={`${subject}指令`}
        placeholder={hasTextSource(sources) ? '请描述你希望如何调整上游产出…' : subject}
        value={request.form.prompt}
        disabled={isLocked}
        onChange={(event) => selected.setPrompt(event.currentTarget.value)}
      />
      <div className={styles.row}>
        <ModelButton selected={selected} disabled={isLocked || request.models.length === 0} />
        <GenerationSettings request={request} disabled={isLocked || !model} onChange={selected.setSettings} />
        <GenerateButton selected={selected} />
      </div>
      {phase === 'idle' && problem && isSchemaModel(node, model) && (
        <StatusLine message={problem} tone="warning" />
      )}
      <p className={styles.note}>
        {nodeDownloadUrl(node) && (isVideo ? REPLACED_VIDEO : REPLACED_PICTURE)}
        结果下载后才保存。
      </p>
    </fieldset>
  );
}

function References({ request: { node, model, sources } }: { request: NodeRequest }) {
  const takesVideos = isSchemaModel(node, model);
  const shown = sources.filter((source) => source.type === 'image' || (takesVideos && isVideoNode(source)));
  return (
    <ul className={styles.references}>
      {shown.slice(0, MOST_REFERENCES_SHOWN).map((source) => (
        <li key={source.id} className={styles.chip}>
          <Picture
            src={source.type === 'image' ? nodeMediaUrl(source) : undefined}
            icon={source.type === 'image' ? undefined : Video}
            alt=""
            className={styles.thumbnail}
          />
          <span>{source.title || '参考图'}</span>
        </li>
      ))}
    </ul>
  );
}

function GenerationSkillMenu({ isVideo, disabled }: { isVideo: boolean; disabled: boolean }) {
  const [isOpen, setOpen] = useState(false);
  return (
    <Popover
      trigger={
        <DisclosureButton
          look="quiet"
          aria-label={isVideo ? '选择视频生成技能' : '选择图片生成技能'}
          disabled={disabled}
        >
          生成技能
        </DisclosureButton>
      }
      label="生成技能"
      align="end"
      open={isOpen && !disabled}
      onOpenChange={setOpen}
    >
      <p className={styles.muted}>暂无已接入的生成技能</p>
    </Popover>
  );
}

function ModelButton({
  selected: { request, setSettings },
  disabled,
}: {
  selected: SelectedNode;
  disabled: boolean;
}) {
  const [isOpen, setOpen] = useState(false);
  const label = request.node.type === 'video' ? '视频生成模型' : '图片生成模型';
  return (
    <Popover
      trigger={
        <DisclosureButton
          aria-label={request.model && `${label}：${request.model.display_name}`}
          disabled={disabled}
        >
          {request.model?.display_name ?? label}
        </DisclosureButton>
      }
      label={label}
      className={list.panel}
      open={isOpen && !disabled}
      onOpenChange={setOpen}
    >
      <ModelList
        models={request.models}
        currentKey={request.model?.key}
        onPick={(key) => {
          setSettings(settingsForModel(request, key));
          setOpen(false);
        }}
      />
    </Popover>
  );
}

function GenerateButton({ selected: { request, phase, run, cancel } }: { selected: SelectedNode }) {
  const obstacle = request.problem || (request.isPromptMissing && '请先填写生成指令或连接文字节点');
  function press(event: MouseEvent): void {
    // The label changes under the pointer, so the second click of a double click would do the opposite.
    if (event.detail > 1) return;
    if (phase === 'running') cancel();
    else run();
  }
  const id = useId();
  return (
    <>
      <span id={id} className={styles.price}>
        {(request.model && modelPriceLabel(request.model)) || settledPrice.note}
      </span>
      <Button
        look={phase === 'running' ? 'plain' : 'strong'}
        aria-describedby={obstacle ? undefined : id}
        disabled={phase === 'idle' && obstacle}
        busy={phase === 'submitting' || phase === 'recovering'}
        busyText={phase === 'recovering' ? '处理中' : '提交中…'}
        onClickCapture={notePress}
        onClick={press}
      >
        {phase === 'running' ? '停止' : '生成'}
      </Button>
    </>
  );
}
