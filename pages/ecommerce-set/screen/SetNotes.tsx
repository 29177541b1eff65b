import { AtSign } from 'lucide-react';
import { useRef, useState } from 'react';
import {
  type EcommerceSetReference,
  SET_REFERENCE_ROLES,
} from '../../../contracts/ecommerce-set/setReferences';
import { useSelector } from '../../base/useSelector';
import type { PromptEditorHandle } from '../../forms/composer/PromptEditor';
import { Button } from '../../ui/Button';
import { Picture } from '../../ui/Picture';
import { changeAnalysed } from '../form/formActions';
import type { SetDesigner } from '../state/SetDesigner';
import { chipOf, MentionPromptEditor } from './MentionPromptEditor';
import styles from './SetNotes.module.css';
import section from './section.module.css';

export function SetNotes({ designer }: { designer: SetDesigner }) {
  const { notes, references } = useSelector(designer.store, ({ notes, references }) => ({
    notes,
    references,
  }));
  const editor = useRef<PromptEditorHandle>(null);
  const [isListOpen, setListOpen] = useState(false);
  const showsList = isListOpen && references.length > 0;
  const insertReferenceChip = (reference: EcommerceSetReference) => {
    editor.current?.insertReference(chipOf(reference, 'notes'));
    setListOpen(false);
  };

  return (
    <section className={styles.notes}>
      <div className={section.head}>
        <h2>
          补充说明<span className={section.note}>（仅用于分析商品图）</span>
        </h2>
        <Button
          look="quiet"
          size="small"
          icon={AtSign}
          className={section.action}
          aria-expanded={showsList}
          disabled={references.length === 0 && '未上传图片'}
          onClick={() => setListOpen(!isListOpen)}
        >
          引用图片候选
        </Button>
      </div>
      {showsList && (
        <div className={styles.candidates}>
          {references.map((reference) => (
            <Button key={reference.id} size="small" onClick={() => insertReferenceChip(reference)}>
              <Picture
                src={reference.thumbnailUrl || reference.preview_url}
                alt=""
                width={18}
                className={styles.picture}
              />
              {reference.token}
              <span className={section.note}>{SET_REFERENCE_ROLES[reference.role]}</span>
            </Button>
          ))}
        </div>
      )}
      <MentionPromptEditor
        ref={editor}
        kind="notes"
        label="补充说明（仅用于分析商品图，支持 @ 图片引用）"
        value={notes}
        assets={references}
        placeholder="例如：突出高级质感，目标人群年轻女性，参考 @图片1"
        onChange={(text) => changeAnalysed(designer, { notes: text })}
      />
    </section>
  );
}
