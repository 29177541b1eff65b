import { useState } from 'react';
import type { ComposerImageRef } from '../forms/composer/ComposerImageRef';
import { Button } from '../ui/Button';
import { Dialog } from '../ui/Dialog';
import { LabeledTextareaField } from '../ui/LabeledTextareaField';

export interface DirectorSettings {
  durationSeconds: number;
  aspectRatio: string;
  resolution: string;
  generateAudio: boolean;
}

interface DirectorConsoleProps extends Omit<DirectorSettings, 'generateAudio'> {
  open: boolean;
  initialPrompt: string;
  initialImageRefs: readonly ComposerImageRef[];
  initialGenerateAudio: boolean;
  onClose(): void;
  onApply(script: string, references: readonly ComposerImageRef[], settings: DirectorSettings): void;
}

const OUTLINE = '镜头 1：商品全景，缓慢推近\n镜头 2：材质与细节特写\n镜头 3：使用场景，停在商品正面';

/** A dialog in which the user writes a video's script by hand. It makes no request and costs nothing. */
export function DirectorConsole(props: DirectorConsoleProps) {
  const {
    open,
    initialPrompt,
    initialImageRefs,
    durationSeconds,
    aspectRatio,
    resolution,
    onClose,
    onApply,
  } = props;
  const [script, setScript] = useState(initialPrompt);

  function apply(): void {
    const settings = { durationSeconds, aspectRatio, resolution, generateAudio: props.initialGenerateAudio };
    onApply(script.trim(), initialImageRefs, settings);
    onClose();
  }

  return (
    <Dialog
      open={open}
      title="智能编导"
      description="按镜头写下画面与动作，应用后成为这个视频的生成指令。"
      width={560}
      holdsInput
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>取消</Button>
          <Button look="strong" disabled={!script.trim() && '请先填写脚本'} onClick={apply}>
            应用脚本
          </Button>
        </>
      }
    >
      <LabeledTextareaField
        label="视频脚本"
        rows={10}
        placeholder={OUTLINE}
        value={script}
        onChange={setScript}
      />
    </Dialog>
  );
}
