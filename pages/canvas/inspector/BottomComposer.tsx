import { X } from 'lucide-react';
import { useRef } from 'react';
import { Button } from '../../ui/Button';
import { classNames } from '../../ui/classNames';
import { FileChooser } from '../../ui/FileChooser';
import { IconButton } from '../../ui/IconButton';
import { onFirstClick } from '../../ui/onFirstClick';
import { Tooltip } from '../../ui/Tooltip';
import { useFileDrop } from '../../ui/useFileDrop';
import styles from './BottomComposer.module.css';
import inspector from './NodeInspector.module.css';
import type { SelectedNode } from './useSelectedNode';

/** The selected node's instruction and attachments, in reach wherever the node is. */
export function BottomComposer({ selected }: { selected: SelectedNode }) {
  const { request, phase } = selected;
  const chooser = useRef<HTMLInputElement>(null);
  const isLocked = phase === 'submitting' || phase === 'running';
  const drop = useFileDrop(selected.addReferenceImages, isLocked);
  return (
    <fieldset
      className={classNames(inspector.panel, styles.composer, drop.over && styles.over)}
      aria-label="生成指令"
      data-floating="composer"
      {...drop.target}
    >
      <textarea
        className={inspector.instruction}
        aria-label="生成指令"
        placeholder="请输入您的指令、提示词或脚本等..."
        value={request.form.prompt}
        onChange={(event) => selected.setPrompt(event.currentTarget.value)}
      />
      <div className={inspector.references}>
        {request.images.map(({ id, fileName }) => (
          <div key={id} className={classNames(inspector.chip, styles.attachment)}>
            <Tooltip text={fileName}>
              <span>{fileName}</span>
            </Tooltip>
            <IconButton
              size="small"
              icon={X}
              label={`移除${fileName}`}
              disabled={phase === 'submitting'}
              onClick={onFirstClick(() => selected.removeReferenceImage(id))}
            />
          </div>
        ))}
        <Button size="small" disabled={isLocked} onClick={() => chooser.current?.click()}>
          + 参考图
        </Button>
        <FileChooser ref={chooser} accept="image/*" multiple onFiles={selected.addReferenceImages} />
      </div>
    </fieldset>
  );
}
