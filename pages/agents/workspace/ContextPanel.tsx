import { Check, ImagePlus, X } from 'lucide-react';
import {
  imageModelDisplayName,
  imageModelRatioOptions,
  imageModelResolutionOptions,
  normalizeImageModelSelection,
  ordinaryImageModelOptions,
} from '../../../contracts/values/imageModels';
import { useSelector } from '../../base/useSelector';
import { IconButton } from '../../ui/IconButton';
import { LabeledSelectField } from '../../ui/LabeledSelectField';
import { LabeledTextareaField } from '../../ui/LabeledTextareaField';
import { defaultAgentSettings } from '../conversation/AgentConversation';
import { type AgentWorkspaceState, activeConversation } from '../conversation/AgentWorkspaceState';
import { AgentAssetThumb } from './AgentAssetThumb';
import styles from './ContextPanel.module.css';

interface ContextPanelProps {
  state: AgentWorkspaceState;
  onAddMaterial(): void;
  onClose(): void;
}

export function ContextPanel({ state, onAddMaterial, onClose }: ContextPanelProps) {
  const context = useSelector(state, (view) => {
    const { id, instructions, canvasId, assets, selectedAssetIds } = activeConversation(view) ?? {};
    return { id, instructions, canvasId, assets, selectedAssetIds };
  });
  const { id, instructions = '', canvasId, assets = [], selectedAssetIds: selected = [] } = context;
  const toggle = (assetId: string) =>
    state.patch({
      selectedAssetIds: selected.includes(assetId)
        ? selected.filter((other) => other !== assetId)
        : [...selected, assetId],
    });

  return (
    <div className={styles.panel}>
      <div className={styles.head}>
        <h2>本次创作</h2>
        <IconButton icon={X} label="关闭素材与设置" onClick={onClose} />
      </div>
      <fieldset className={styles.blocks} disabled={!id}>
        <ImageSettings state={state} />
        <div className={styles.instructions}>
          <small className={styles.aside}>随时可改</small>
          <LabeledTextareaField
            label="始终保持的要求"
            placeholder="例如：人物不变、服装印花准确、自然摄影质感。"
            maxLength={4000}
            value={instructions}
            onChange={(text) => state.patch({ instructions: text })}
          />
          <small>
            这些要求会随每一轮对话一起带上。
            <br />
            临时修改直接在对话里说。
          </small>
        </div>
        <div>
          <h3>
            对话素材 <small>{assets.length} 个</small>
          </h3>
          {assets.length === 0 && (
            <button type="button" className={styles.add} onClick={onAddMaterial}>
              <ImagePlus size={20} aria-hidden />
              放入图片或视频
              <small>上传的素材会一直留在这里</small>
            </button>
          )}
          <div className={styles.assets}>
            {assets.map((asset) => (
              <button
                key={asset.id}
                type="button"
                title={asset.name}
                aria-pressed={selected.includes(asset.id)}
                onClick={() => toggle(asset.id)}
              >
                <AgentAssetThumb asset={asset} />
                <span>{asset.name}</span>
                {selected.includes(asset.id) && <Check className={styles.check} aria-hidden />}
              </button>
            ))}
          </div>
        </div>
        {canvasId && <small>已带入画布选中的素材</small>}
      </fieldset>
    </div>
  );
}

function ImageSettings({ state }: { state: AgentWorkspaceState }) {
  const loaded = useSelector(state, (view) => activeConversation(view)?.settings);
  const settings = loaded ?? defaultAgentSettings;
  const available = useSelector(state, (view) => view.availableModels);
  const { model } = settings;
  const resolution = settings.resolution || '1K';
  const name = imageModelDisplayName(model);
  const missing = { value: model, label: loaded ? `${name}（暂未连接）` : name, disabled: true };
  const offered = ordinaryImageModelOptions.filter(({ value }) => available.includes(value));
  return (
    <div>
      <h3>生成参数</h3>
      <div className={styles.settings}>
        <LabeledSelectField
          label="图片模型"
          value={model}
          options={available.includes(model) ? offered : [missing, ...offered]}
          onChange={(chosen) => state.patch({ settings: normalizeImageModelSelection(chosen, settings) })}
        />
        <LabeledSelectField
          label="清晰度"
          value={resolution}
          options={imageModelResolutionOptions(model)}
          onChange={(chosen) =>
            state.patch({
              settings: normalizeImageModelSelection(model, { ...settings, resolution: chosen }),
            })
          }
        />
        <LabeledSelectField
          label="比例"
          aria-label="图片比例"
          value={settings.ratio || '3:4'}
          options={imageModelRatioOptions(model, resolution)}
          onChange={(ratio) => state.patch({ settings: { ...settings, ratio } })}
        />
      </div>
    </div>
  );
}
