/*
 * Lays out the settings of a batch from top to bottom: reference photos, garments with their
 * quantities, pose preference and extra requirements, then the model. It holds no state of its
 * own; each control shows a value from the workspace's state and reports changes to a workspace
 * method, which brings the new value back through `useOutfitView`. While the workspace is busy,
 * all sections are disabled together.
 */
import { ordinaryImageModelOptions } from '../../../contracts/values/imageModels';
import { limitPromptText } from '../../forms/composer/promptText';
import { Checkbox } from '../../ui/Checkbox';
import { LabeledTextareaField } from '../../ui/LabeledTextareaField';
import { GarmentRows } from '../composer/GarmentRows';
import { ModelSettings } from '../composer/ModelSettings';
import { OUTFIT_LIMIT } from './allocateOutfitPairs';
import styles from './OutfitBatchPage.module.css';
import { OutfitMaterials } from './OutfitMaterials';
import type { OutfitState } from './OutfitState';
import type { OutfitWorkspace } from './OutfitWorkspace';
import { useOutfitView } from './useOutfitView';

function allocationNote({ models, quantities, allocationWarnings }: OutfitState, total: number): string {
  // Going over the limit replaces the other notes, and the form then styles the text as a refusal
  // under the same condition.
  if (total > OUTFIT_LIMIT) return '单批最多 100 张，请调整数量。';
  // One garment that wants more pictures than there are base photos must repeat some: with 3
  // photos, a quantity of 4 is short and 3 is not. Without photos nothing is called short yet.
  const isShort = models.length > 0 && Object.values(quantities).some((quantity) => quantity > models.length);
  // Warnings from the last allocation count too, so reuse can be announced even when each garment
  // has enough photos.
  const isReused = isShort || allocationWarnings.length > 0;
  // Both sentences can apply at once and are joined without a space, as the Chinese text needs
  // none. With neither, the result is empty and the form leaves the paragraph out.
  return [
    models.length > 1 ? '底图随机搭配；要固定搭配，请每次只放一张。' : '',
    isReused ? '模特或姿势不足时会轮换复用，生成数量保持不变。' : '',
  ].join('');
}

export function OutfitForm({ workspace }: { workspace: OutfitWorkspace }) {
  const { state, capability, busy, total } = useOutfitView(workspace);
  const note = allocationNote(state, total);
  return (
    <>
      <OutfitMaterials workspace={workspace} state={state} busy={busy} />
      <GarmentRows
        page="outfit_batch"
        garments={state.garments.map(({ id, name, asset }) => ({
          id,
          name,
          previewUrl: asset.thumbnailUrl,
          quantity: state.quantities[id] ?? 0,
        }))}
        disabled={busy}
        onQuantity={workspace.setQuantity}
        onAllQuantities={workspace.setAllQuantities}
        onRemove={(id) => workspace.removeMaterial('garment', id)}
      />
      <section aria-label="每个颜色生成数量">
        <fieldset className={styles.options} aria-label="姿势偏好与补充要求" disabled={busy}>
          <div>
            <Checkbox checked={state.avoidDuplicatePoses} onChange={workspace.setAvoidDuplicatePoses}>
              优先避开重复姿势
            </Checkbox>
            {note && <p className={total > OUTFIT_LIMIT ? styles.refusal : styles.note}>{note}</p>}
          </div>
          <LabeledTextareaField
            label="补充要求"
            tag="选填"
            aria-label="换装补充要求"
            rows={3}
            placeholder="例如：保留衣服印花、纽扣和面料质感"
            value={state.settings.requirements}
            onChange={(text) => workspace.changeSettings({ requirements: limitPromptText(text) })}
          />
        </fieldset>
      </section>
      <ModelSettings
        subject="换装"
        legend="生成模型"
        settings={state.settings}
        modelOptions={ordinaryImageModelOptions.map((option) => ({
          ...option,
          disabled: !workspace.runners.capabilityOf(option.value).available,
        }))}
        capability={capability}
        disabled={busy}
        onChange={workspace.changeSettings}
      />
    </>
  );
}
