import { ChevronDown } from 'lucide-react';
import { useState } from 'react';
import { Button } from '../../ui/Button';
import { Checkbox } from '../../ui/Checkbox';
import { classNames } from '../../ui/classNames';
import field from '../../ui/Field.module.css';
import { Popover } from '../../ui/Popover';
import styles from './CategoryFilter.module.css';

interface CategoryFilterProps {
  choices: readonly string[];
  selected: readonly string[];
  onChange: (selected: string[]) => void;
}

export function CategoryFilter({ choices, selected, onChange }: CategoryFilterProps) {
  const [open, setOpen] = useState(false);
  return (
    <Popover
      label="选择类目"
      className={styles.panel}
      open={open}
      onOpenChange={setOpen}
      trigger={
        <button type="button" className={classNames(field.field, styles.trigger)}>
          <span className={field.label}>类目</span>
          <span className={styles.summary}>
            {selected.length > 0 ? `已选 ${selected.length} 个类目` : '全部类目'}
          </span>
          <ChevronDown aria-hidden />
        </button>
      }
    >
      <div className={styles.head}>
        <b>选择类目</b>
        <Button look="quiet" size="small" onClick={() => onChange([])}>
          清空
        </Button>
      </div>
      <div className={styles.choices}>
        {choices.map((choice) => (
          <Checkbox
            key={choice}
            checked={selected.includes(choice)}
            onChange={(checked) =>
              onChange(checked ? [...selected, choice] : selected.filter((other) => other !== choice))
            }
          >
            {choice}
          </Checkbox>
        ))}
        {choices.length === 0 && <p>暂无类目选项</p>}
      </div>
      <div className={styles.foot}>
        <Button size="small" onClick={() => setOpen(false)}>
          完成
        </Button>
      </div>
    </Popover>
  );
}
