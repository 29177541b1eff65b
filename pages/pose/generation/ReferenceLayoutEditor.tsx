/*
 * Shows the reference pictures of a pose draft as an ordered list in which a person can move,
 * remove and describe each one. It holds no state of its own: the list is worked out from the
 * draft on each render, and edits go back through `workspace.changeSettings` as one whole new
 * layout. Adding a picture is left to the caller through `onAdd`. While the view is locked, the
 * controls for changing the list are disabled.
 */
import { ArrowDown, ArrowUp, X } from 'lucide-react';
import type { PoseReferenceSlot } from '../../../contracts/pose/poseReferences';
import { Button } from '../../ui/Button';
import { Collapsible } from '../../ui/Collapsible';
import { IconButton } from '../../ui/IconButton';
import { LabeledInputField } from '../../ui/LabeledInputField';
import { onFirstClick } from '../../ui/onFirstClick';
import { roleLabel } from './buildPoseGenerationTask';
import styles from './PoseGenerationPage.module.css';
import { extraAssetId, layoutOf, MAX_POSE_REFERENCES } from './poseGenerationDraft';
import type { PoseFormProps } from './usePoseGenerationView';

/** The order of the references and what each is for. Any change makes the layout a custom one. */
export function ReferenceLayoutEditor({
  workspace,
  view: { draft, assets, locked },
  onAdd,
}: PoseFormProps & { onAdd: () => void }) {
  const layout = layoutOf(draft);
  // A stored layout marks the draft as custom, whatever its content. `layout` itself also exists
  // without one, so its length can't tell the two apart.
  const isCustom = Boolean(draft.settings.referenceLayout);
  const isFull = layout.length >= MAX_POSE_REFERENCES;
  // Called without an argument, it sets `referenceLayout` to undefined, which is how the reset
  // button drops the custom layout.
  const setLayout = (referenceLayout?: PoseReferenceSlot[]) => workspace.changeSettings({ referenceLayout });
  // Only slots whose key yields an extra asset id can be lost; for the others the id is empty and
  // the asset lookup is skipped.
  const isLost = ({ key }: PoseReferenceSlot) => extraAssetId(key) !== '' && !assets.has(extraAssetId(key));
  const incomplete = layout.find((slot) => isLost(slot) || !slot.usage.trim());
  // Describes only the first incomplete slot. If that slot has a usage text, it can only be there
  // because its asset is lost; a slot that lacks both is reported as missing its usage.
  const state = incomplete ? (incomplete.usage.trim() ? '素材需补充' : '待填写用途') : '已自定义';
  return (
    <Collapsible section title="更多参考设置" summary={isCustom && state}>
      <div className={styles.stack}>
        <ol className={styles.stack} data-field="layout">
          {layout.map((slot, index) => {
            const label = roleLabel(slot.key) ?? (slot.name || '参考图');
            // Compares by identity, so `slot` must be the very object from this `layout`; an equal
            // copy would stay in the list and appear twice after `put`.
            const others = layout.filter((other) => other !== slot);
            // Inserts into the list without the slot, so `place` is the final index. For [A, B,
            // C], moving B down calls put(2) on [A, C] and gives [A, C, B]; typing in a field puts
            // a changed copy back at its own index.
            const put = (place: number, next = slot) =>
              setLayout([...others.slice(0, place), next, ...others.slice(place)]);
            return (
              <li key={slot.key}>
                <div className={styles.row}>
                  <span className={styles.note}>
                    图{index + 1} · {label}
                  </span>
                  <IconButton
                    icon={ArrowUp}
                    size="small"
                    label={`上移${label}`}
                    disabled={locked || index === 0}
                    onClick={onFirstClick(() => put(index - 1))}
                  />
                  <IconButton
                    icon={ArrowDown}
                    size="small"
                    label={`下移${label}`}
                    disabled={locked || index === others.length}
                    onClick={onFirstClick(() => put(index + 1))}
                  />
                  {extraAssetId(slot.key) && (
                    <IconButton
                      icon={X}
                      size="small"
                      label={`移除${label}`}
                      disabled={locked}
                      onClick={onFirstClick(() => setLayout(others))}
                    />
                  )}
                </div>
                <LabeledInputField
                  label={`图${index + 1}的用途`}
                  placeholder="例如：只参考窗边的光线"
                  value={slot.usage}
                  disabled={locked}
                  aria-invalid={!slot.usage.trim()}
                  error={isLost(slot) ? '素材已移除，请重新选择' : ''}
                  onChange={(usage) => put(index, { ...slot, usage })}
                />
              </li>
            );
          })}
        </ol>
        <Button disabled={locked || isFull} onClick={onAdd}>
          {isFull ? `已用满 ${MAX_POSE_REFERENCES} 张参考图` : '添加参考图'}
        </Button>
        {isCustom && (
          <Button look="quiet" disabled={locked} onClick={() => setLayout()}>
            恢复默认搭配
          </Button>
        )}
      </div>
    </Collapsible>
  );
}
