import { Collapsible } from '../../../ui/Collapsible';
import { DropArea } from '../../../ui/DropArea';
import { UploadDropCard } from '../../../ui/UploadDropCard';
import { auxiliaryFiles, type BatchForm, batchFileKey, type ExactMatchBinding } from '../BatchForm';
import type { BatchDraft } from '../batchDraft';
import styles from './BatchMaterials.module.css';
import pageStyles from './BatchPage.module.css';
import { ChoiceCards } from './ChoiceCards';
import { FileThumbnail } from './FileThumbnail';

const MATCH_MODES = [
  { value: 'normal', title: '普通匹配', note: '一组场景图、模特图复用到所有商品线路。' },
  { value: 'exact', title: '精确匹配', note: '每个商品单独选择对应场景图和模特图。' },
] as const;

const ROLES: readonly { role: keyof ExactMatchBinding; label: string }[] = [
  { role: 'sceneFiles', label: '场景图' },
  { role: 'modelFiles', label: '模特图' },
];

interface MatchingProps {
  form: BatchForm;
  onChange: (change: (form: BatchForm) => BatchForm) => void;
}

interface BatchMatchingProps extends MatchingProps {
  onModeChange: (matchMode: BatchDraft['matchMode']) => void;
}

/** Scene and model images: one set for all products, or one for each. */
export function BatchMatching({ form, onChange, onModeChange }: BatchMatchingProps) {
  const Panel = form.draft.matchMode === 'exact' ? BatchExactMatchPanel : SharedMaterials;
  return (
    <div className={styles.matching}>
      <div>
        <h3 className={pageStyles.heading}>匹配方式</h3>
        <ChoiceCards
          label="匹配方式"
          value={form.draft.matchMode}
          choices={MATCH_MODES}
          onChange={onModeChange}
        />
      </div>
      <Panel form={form} onChange={onChange} />
    </div>
  );
}

function SharedMaterials({ form: { shared }, onChange }: MatchingProps) {
  const count = shared.sceneFiles.length + shared.modelFiles.length;
  return (
    <div className={styles.shared}>
      <Collapsible
        section
        title="辅助素材"
        defaultOpen
        summary={
          <>
            <span>{count > 0 ? `已选 ${count} 张` : '暂无辅助素材'}</span>
            <span>添加辅助素材</span>
          </>
        }
      >
        <div className={styles.pair}>
          {ROLES.map(({ role, label }) => (
            <UploadDropCard
              key={role}
              title={label}
              note="选填，可多选"
              wide
              compact
              files={shared[role]}
              onFilesSelected={(files) =>
                onChange((current) => ({ ...current, shared: { ...current.shared, [role]: files } }))
              }
            />
          ))}
        </div>
        <p className={pageStyles.note}>
          普通匹配会把这里的场景图、模特图复用到每条商品线路，商品图仍为最高优先级。
        </p>
      </Collapsible>
    </div>
  );
}

function BatchExactMatchPanel({ form, onChange }: MatchingProps) {
  const bind = (file: File, index: number, change: Partial<ExactMatchBinding>) =>
    onChange((current) => {
      const binding = { ...auxiliaryFiles(current, file, index), ...change };
      return { ...current, bindings: { ...current.bindings, [batchFileKey(file, index)]: binding } };
    });
  return (
    <div>
      <h3 className={pageStyles.heading}>
        精确匹配素材 <small className={pageStyles.note}>按商品逐条绑定</small>
      </h3>
      {form.files.length === 0 && <p className={pageStyles.note}>请先上传商品图。</p>}
      <div className={styles.bindings}>
        {form.files.map((file, index) => (
          <fieldset key={batchFileKey(file, index)} className={styles.binding} aria-label={file.name}>
            <FileThumbnail file={file} label="商品" />
            <div>
              <p className={styles.name}>{file.name || `商品 ${index + 1}`}</p>
              <p className={pageStyles.note}>当前商品线路专属素材</p>
            </div>
            <div className={styles.pair}>
              {ROLES.map(({ role, label }) => (
                <CompactFilePicker
                  key={role}
                  label={label}
                  files={auxiliaryFiles(form, file, index)[role]}
                  onChange={(files) => bind(file, index, { [role]: files })}
                />
              ))}
            </div>
          </fieldset>
        ))}
      </div>
    </div>
  );
}

interface CompactFilePickerProps {
  label: string;
  files: readonly File[];
  onChange: (files: File[]) => void;
}

function CompactFilePicker({ label, files, onChange }: CompactFilePickerProps) {
  return (
    <div>
      <DropArea label={label} multiple onFiles={onChange} onClear={files[0] && (() => onChange([]))}>
        <b>{label}</b>
        <span>选择图片</span>
      </DropArea>
      <div className={styles.picked}>
        {files.slice(0, 4).map((file, index) => (
          <FileThumbnail key={batchFileKey(file, index)} file={file} label={String(index + 1)} />
        ))}
      </div>
    </div>
  );
}
