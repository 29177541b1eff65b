import { Check, ImageIcon } from 'lucide-react';
import { type UIEvent, useState } from 'react';
import { LabeledInputField } from '../ui/LabeledInputField';
import { Picture } from '../ui/Picture';
import { filterAssets } from './filterAssets';
import styles from './PickerEntries.module.css';
import type { useLibraryPick } from './useLibraryPick';

/** Drawn at first, and again whenever the user comes near the end of what is there. */
const PORTION = 60;
/** All of so many are in sight at once. */
const IN_SIGHT = 9;

interface PickerEntriesProps {
  pick: Pick<ReturnType<typeof useLibraryPick>, 'items' | 'selected' | 'reading' | 'press'>;
  multiple: boolean;
}

/** The entries of the library that can be taken, as pictures to press. */
export function PickerEntries({ pick, multiple }: PickerEntriesProps) {
  const { items, selected, reading, press } = pick;
  const [query, setQuery] = useState('');
  const [drawn, setDrawn] = useState(PORTION);
  const found = filterAssets(items, { query, kind: 'all', source: 'all' });
  const drawMore = ({ currentTarget: list }: UIEvent) => {
    const below = list.scrollHeight - list.scrollTop - list.clientHeight;
    if (below < list.clientHeight && drawn < found.length) setDrawn(drawn + PORTION);
  };
  return (
    <>
      {items.length > IN_SIGHT && (
        <div className={styles.search}>
          <LabeledInputField
            label="搜索"
            placeholder="名称、标签"
            value={query}
            onChange={(text) => {
              setQuery(text);
              setDrawn(PORTION);
            }}
          />
        </div>
      )}
      {found.length === 0 && <p className={styles.none}>没有找到“{query.trim()}”</p>}
      <ul key={query} className={styles.grid} onScroll={drawMore}>
        {found.slice(0, drawn).map(({ id, name, thumbnailUrl, previewUrl }) => (
          <li key={id}>
            <button
              type="button"
              className={styles.item}
              aria-label={`选择 ${name}`}
              aria-pressed={multiple ? selected.includes(id) : undefined}
              aria-disabled={reading !== undefined || undefined}
              onClick={() => reading === undefined && press(id)}
            >
              <Picture src={thumbnailUrl || previewUrl} alt="" icon={ImageIcon} ratio="1" lazy />
              {multiple && (
                <span className={styles.check}>
                  <Check aria-hidden />
                </span>
              )}
              <span className={styles.name}>{reading === id ? '读取中…' : name}</span>
            </button>
          </li>
        ))}
      </ul>
    </>
  );
}
