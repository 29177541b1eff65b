import { Check } from 'lucide-react';
import { type UIEvent, useState } from 'react';
import { LabeledInputField } from '../ui/LabeledInputField';
import { Picture } from '../ui/Picture';
import { assetKindIcon } from './assetLabels';
import styles from './PickerEntries.module.css';
import type { useLibraryPick } from './useLibraryPick';

/** Up to this many entries are visible without scrolling. */
const IN_SIGHT = 9;

interface PickerEntriesProps {
  pick: ReturnType<typeof useLibraryPick>;
  multiple: boolean;
}

/** The selectable library entries, as picture buttons. */
export function PickerEntries({ pick, multiple }: PickerEntriesProps) {
  const { items, searched, reading, press } = pick;
  const [query, setQuery] = useState('');
  const loadNearEnd = ({ currentTarget: list }: UIEvent) => {
    const below = list.scrollHeight - list.scrollTop - list.clientHeight;
    if (below < list.clientHeight) pick.loadMore();
  };
  return (
    <>
      {pick.total > IN_SIGHT && (
        <div className={styles.search}>
          <LabeledInputField
            label="搜索"
            placeholder="名称、标签"
            value={query}
            onChange={(text) => {
              setQuery(text);
              pick.search(text);
            }}
          />
        </div>
      )}
      {items.length === 0 && <p className={styles.none}>没有找到“{searched.trim()}”</p>}
      <ul key={searched} className={styles.grid} onScroll={loadNearEnd}>
        {items.map((item) => (
          <li key={item.id}>
            <button
              type="button"
              className={styles.item}
              aria-label={`选择 ${item.name}`}
              aria-pressed={multiple ? pick.isSelected(item) : undefined}
              aria-disabled={reading !== undefined || undefined}
              onClick={() => reading === undefined && press(item)}
            >
              <Picture
                src={item.kind === 'image' ? item.thumbnailUrl : undefined}
                alt=""
                icon={assetKindIcon(item.kind)}
                ratio="1"
                lazy
              />
              {multiple && (
                <span className={styles.check}>
                  <Check aria-hidden />
                </span>
              )}
              <span className={styles.name}>{reading === item.id ? '读取中…' : item.name}</span>
            </button>
          </li>
        ))}
      </ul>
    </>
  );
}
