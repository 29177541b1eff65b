import { ArrowLeft, Maximize2 } from 'lucide-react';
import { useState } from 'react';
import { imageSetModeLabel } from '../../../contracts/ecommerce-set/setModes';
import { useSelector } from '../../base/useSelector';
import { Button } from '../../ui/Button';
import { classNames } from '../../ui/classNames';
import type { SetDesigner } from '../state/SetDesigner';
import { GenerateButton } from './GenerateButton';
import styles from './SetPlan.module.css';
import { SetPlanRow } from './SetPlanRow';
import { SetStatus } from './SetStatus';

interface SetPlanProps {
  designer: SetDesigner;
  /** The per-image editor: the same table across the whole page. */
  isEditing: boolean;
  onEditingChange: (isEditing: boolean) => void;
}

export function SetPlan({ designer, isEditing, onEditingChange }: SetPlanProps) {
  const { mode, count, items } = useSelector(designer.store, ({ mode, count, items }) => ({
    mode,
    count,
    items,
  }));
  const [collapsed, setCollapsed] = useState<readonly number[]>([]);
  const rows = items.filter(({ index }) => !isEditing || !collapsed.includes(index));
  const hiddenCount = items.length - rows.length;

  return (
    <section
      className={classNames(styles.plan, isEditing && styles.editing)}
      aria-label="逐张方案与结果"
      data-area="form"
    >
      <div className={styles.head}>
        <h2>{isEditing ? `${imageSetModeLabel(mode)} · ${count} 张` : '逐张方案'}</h2>
        {hiddenCount > 0 && (
          <Button look="quiet" size="small" onClick={() => setCollapsed([])}>
            恢复显示 {hiddenCount} 张已收起方案
          </Button>
        )}
        <Button
          size="small"
          icon={isEditing ? ArrowLeft : Maximize2}
          onClick={() => onEditingChange(!isEditing)}
        >
          {isEditing ? '返回商品套图' : '进入逐图编辑'}
        </Button>
      </div>
      <div className={styles.frame}>
        <table>
          <thead>
            <tr>
              <th scope="col">序号</th>
              <th scope="col">提示词（可编辑）</th>
              <th scope="col">操作</th>
            </tr>
          </thead>
          <tbody>
            {rows.map((item) => (
              <SetPlanRow
                key={item.index}
                designer={designer}
                item={item}
                onCollapse={isEditing ? setCollapsed : undefined}
              />
            ))}
            {items.length === 0 && (
              <tr>
                <td colSpan={3}>请选择套图数量后逐张输入提示词</td>
              </tr>
            )}
          </tbody>
        </table>
      </div>
      {isEditing && (
        <div className={styles.foot}>
          <SetStatus designer={designer} />
          <GenerateButton designer={designer} inEditor />
        </div>
      )}
    </section>
  );
}
