import { Trash2 } from 'lucide-react';
import { useState } from 'react';
import { useSelector } from '../../base/useSelector';
import { cardState } from '../../tasks/cards/cardState';
import { type GenerationTask, isUnsettled } from '../../tasks/records/GenerationTask';
import { ConfirmDialog } from '../../ui/ConfirmDialog';
import { IconButton } from '../../ui/IconButton';
import { onFirstClick } from '../../ui/onFirstClick';
import { StatusChip } from '../../ui/StatusChip';
import { removeSetRecord, restoreSetRecord } from '../records/followSetRecords';
import { childrenOf, setEntries } from '../records/setRecords';
import type { SetDesigner } from '../state/SetDesigner';
import { Note } from './Note';
import styles from './SetHistory.module.css';
import section from './section.module.css';

const SHOWN_RECORDS = 6;

export function SetHistory({ designer }: { designer: SetDesigner }) {
  const records = useSelector(designer.store, (state) => setEntries(state.records).slice(0, SHOWN_RECORDS));
  const [pendingDelete, setPendingDelete] = useState('');
  const remove = (record: GenerationTask) => {
    const family = [record, ...childrenOf(record.id, designer.state.records)];
    if (family.some(isUnsettled)) setPendingDelete(record.id);
    else removeSetRecord(designer, record.id);
  };

  return (
    <section className={styles.history} aria-label="任务历史">
      <div className={section.head}>
        <h2>任务历史</h2>
      </div>
      <Note>{records.length === 0 && '暂无任务历史'}</Note>
      <ul>
        {records.map((record) => {
          const { word, tone } = cardState(record);
          return (
            <li key={record.id} data-tone={tone}>
              <button
                type="button"
                className={styles.entry}
                title={record.title}
                onClick={() => restoreSetRecord(designer, record)}
              >
                <span>{record.title}</span>
                <StatusChip bare label={`${word} · ${record.outputCount} 张`} tone={tone} />
              </button>
              <IconButton
                icon={Trash2}
                size="small"
                label={`删除任务 ${record.title}`}
                className={styles.remove}
                onClick={onFirstClick(() => remove(record))}
              />
            </li>
          );
        })}
      </ul>
      {pendingDelete && (
        <ConfirmDialog
          danger
          title="删除这条任务记录？"
          description="这条任务还有图片没有保存到本地。删除记录不会取消任务，也不会退还点数，未保存的图片可能无法找回。"
          confirmLabel="确认删除"
          onConfirm={() => {
            removeSetRecord(designer, pendingDelete);
            setPendingDelete('');
          }}
          onCancel={() => setPendingDelete('')}
        />
      )}
    </section>
  );
}
