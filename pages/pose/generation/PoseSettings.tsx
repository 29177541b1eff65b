import { useState } from 'react';
import { ordinaryImageModelOptions } from '../../../contracts/values/imageModels';
import { Button } from '../../ui/Button';
import { Checkbox } from '../../ui/Checkbox';
import { ConfirmDialog } from '../../ui/ConfirmDialog';
import { LabeledSelectField } from '../../ui/LabeledSelectField';
import { LabeledTextareaField } from '../../ui/LabeledTextareaField';
import { StatusLine } from '../../ui/StatusLine';
import { ModelSettings } from '../composer/ModelSettings';
import styles from './PoseGenerationPage.module.css';
import { drawsPoses, totalOf } from './poseGenerationDraft';
import type { PoseFormProps } from './usePoseGenerationView';

const MODES = [
  { value: 'random', label: '随机选取' },
  { value: 'sequence', label: '按顺序选取' },
];

/** The prompt, the model's parameters, and how poses are handed out. */
export function PoseSettings({ workspace, view: { draft, locked, capability } }: PoseFormProps) {
  const { settings, pool, garments } = draft;
  const { changeSettings, runners } = workspace;
  const [isAsking, ask] = useState(false);
  const isSequence = settings.mode === 'sequence';
  const draws = drawsPoses(settings);
  const total = totalOf(draft);
  const unused = workspace.unusedCount();
  const roundNote = isSequence
    ? `去重前还有 ${unused} 个候选姿势。`
    : `本轮还有 ${unused} 张未用参考图。抽完自动开始下一轮。`;
  const isShort = pool.length > 0 && garments.some(({ count }) => count > pool.length);
  return (
    <>
      <section aria-label="生图提示词">
        <LabeledTextareaField
          data-field="prompt"
          label={settings.referenceLayout ? '提示词（选填）' : '提示词'}
          tag={`${[...settings.prompt].length} 字`}
          rows={5}
          placeholder="例如：衣服宽松一点，光线自然。"
          value={settings.prompt}
          disabled={locked}
          onChange={(prompt) => changeSettings({ prompt })}
        />
      </section>
      <ModelSettings
        subject=""
        legend="生图参数"
        settings={settings}
        capability={capability}
        disabled={locked}
        onChange={changeSettings}
        modelOptions={ordinaryImageModelOptions.map(({ value, label }) => ({
          value,
          label,
          disabled: !runners.capabilityOf(value).available,
        }))}
      />
      <section className={styles.stack} aria-label="姿势库绑定">
        <fieldset className={styles.assignment} aria-label="姿势分配与生成数量">
          <LabeledSelectField
            label="选取方式"
            aria-label="姿势选取方式"
            options={MODES}
            value={settings.mode}
            disabled={locked}
            onChange={(mode) => changeSettings({ mode: mode === 'random' ? mode : 'sequence' })}
          />
          <p>
            本批生成 <b>{total}</b> 张
          </p>
        </fieldset>
        {isSequence && (
          <Checkbox
            checked={draws}
            disabled={locked}
            onChange={(avoidRepeatedPoses) => changeSettings({ avoidRepeatedPoses })}
          >
            避免重复动作
          </Checkbox>
        )}
        {isSequence && draws && pool.length === 1 && total > 1 && (
          <StatusLine
            tone="warning"
            message="只选了一个姿势。要让每款都用这个姿势，请关闭上面的动作去重选项。"
          />
        )}
        {(pool.length > 0 || !draws) && (
          <div className={styles.row}>
            <p className={styles.note}>
              {draws
                ? roundNote
                : isShort
                  ? '姿势数量不足时轮换使用，生成张数保持不变。'
                  : '每套服装按姿势库顺序依次分配。'}
            </p>
            {draws && (
              <Button look="quiet" size="small" disabled={locked} onClick={() => ask(true)}>
                开始新一轮
              </Button>
            )}
          </div>
        )}
        {total > 100 && <StatusLine tone="error" message="单批最多生成 100 张，请调整各图片的数量。" />}
      </section>
      {isAsking && (
        <ConfirmDialog
          title="开始新一轮？"
          description="开始新一轮后，已用过的姿势可以再次选中。"
          confirmLabel="开始新一轮"
          onCancel={() => ask(false)}
          onConfirm={() => {
            ask(false);
            workspace.restartPoseRound();
          }}
        />
      )}
    </>
  );
}
