import { ChevronsDownUp, X } from 'lucide-react';
import { type Dispatch, memo, type SetStateAction } from 'react';
import type { EcommerceSetItem } from '../../../contracts/legacy/ecommerceSetEntries';
import { isLocalPreviewAsset } from '../../../contracts/values/localReferences';
import { twoDigits } from '../../../contracts/values/twoDigits';
import { notePress } from '../../base/pressSeries';
import { useSelector } from '../../base/useSelector';
import { MADE_BEFORE } from '../../tasks/generation-v2/planOrder';
import { SAVE_AGAIN_HINT } from '../../tasks/saving/saveResults';
import { Button } from '../../ui/Button';
import { classNames } from '../../ui/classNames';
import { Picture } from '../../ui/Picture';
import { Ring } from '../../ui/Ring';
import { editSetItem } from '../form/formActions';
import { generateSet } from '../generation/generateSet';
import {
  isLastingRedoReason,
  isRedoing,
  type RowPrompt,
  redoBlockReason,
  redoSetImage,
  rowPromptOf,
} from '../generation/redoSetImage';
import { saveShownSetImages } from '../records/saveSetResults';
import type { SetDesigner } from '../state/SetDesigner';
import type { SetDesignerState } from '../state/SetDesignerState';
import { imageObstacle, isRowMade } from '../state/setFormStatus';
import { MentionPromptEditor } from './MentionPromptEditor';
import { Note } from './Note';
import styles from './SetPlanRow.module.css';

/** Says what is paid for, when the form would make another image. */
const REDO_LABELS: Record<RowPrompt, string> = {
  same: '重新生成',
  settings: '按原设置生成',
  new: '按新提示词生成',
  other: '按原提示词生成',
};
const redoHint = ({ isNew, url }: ReturnType<typeof selectRow>): string =>
  `${isNew ? '按当前提示词和设置生成这 1 张' : '按这张图片的原请求参数重新生成 1 张'}${url ? '，原图保留' : ''}；按当前价格扣点`;

function selectRow(state: SetDesignerState, index: number) {
  const { status, url, error } = state.results[index] ?? {};
  const canRedo = url !== undefined || status === 'failed';
  const prompt = canRedo ? rowPromptOf(state, index) : 'same';
  const isNew = prompt === 'new';
  return {
    references: state.references,
    isSaving: state.isSaving,
    status: isRedoing(state, index) ? 'running' : status,
    url,
    error,
    canRedo,
    isNew,
    prompt,
    isMadeBefore: isNew && isRowMade(state, index),
    /** By a request that has expired since. */
    isKnownAsMade: !status && isRowMade(state, index),
    redoReason: canRedo && !isNew ? redoBlockReason(state, index) : '',
    obstacle: isNew ? imageObstacle(state, index)?.refusal : '',
  };
}

function RowPreview(props: { index: number } & ReturnType<typeof selectRow>) {
  const { index, status, url, error, isKnownAsMade } = props;
  const isWorking = status === 'queued' || status === 'running';
  const failure = status === 'failed' && !url ? error || '生成失败' : undefined;
  return (
    <figure className={styles.preview} aria-label={`第 ${index} 张生成预览`} title={failure}>
      <Picture src={url} alt={`第 ${index} 张生成结果`} lazy />
      {isWorking && (
        <span className={classNames(styles.state, url ? styles.bar : styles.working)}>
          <Ring small={Boolean(url)} />
          {status === 'queued' ? '排队中' : '生成中'}
        </span>
      )}
      {failure && (
        <span className={classNames(styles.state, styles.failed)}>
          <X aria-hidden />
          <span>{failure}</span>
        </span>
      )}
      {!status && <span className={styles.state}>{isKnownAsMade ? '已生成过' : '待生成'}</span>}
    </figure>
  );
}

interface SetPlanRowProps {
  designer: SetDesigner;
  item: EcommerceSetItem;
  /** Changes the list of collapsed rows. Only the per-image editor offers it. */
  onCollapse?: Dispatch<SetStateAction<readonly number[]>>;
}

export const SetPlanRow = memo(function SetPlanRow({ designer, item, onCollapse }: SetPlanRowProps) {
  const { index } = item;
  const row = useSelector(designer.store, (state) => selectRow(state, index));
  const { url, redoReason } = row;
  const redoLabel = REDO_LABELS[row.prompt];
  return (
    <tr className={classNames(styles.row, !onCollapse && styles.beside)}>
      <th scope="row">
        <b>{twoDigits(index)}</b>
        <span className={styles.dot}> · </span>
        <span>{item.image_type}</span>
        {onCollapse && (
          <Button
            look="quiet"
            size="small"
            icon={ChevronsDownUp}
            className={styles.collapse}
            aria-label={`收起第 ${index} 张方案`}
            tooltip="仅收起当前卡片，整套生成仍包含它"
            onClick={() => onCollapse((collapsed) => [...collapsed, index])}
          >
            收起
          </Button>
        )}
      </th>
      <td data-field={`prompt${index}`}>
        <MentionPromptEditor
          kind="prompt"
          label={`第 ${index} 张逐图提示词`}
          value={item.prompt}
          assets={row.references}
          placeholder={`输入第 ${index} 张图片的自定义提示词`}
          onChange={(prompt) => editSetItem(designer, index, prompt)}
        />
      </td>
      <td>
        <div className={styles.result}>
          <RowPreview index={index} {...row} />
          <div className={styles.actions}>
            <Button
              look="quiet"
              size="small"
              aria-label={`保存第 ${index} 张图片`}
              tooltip={url && isLocalPreviewAsset(url) ? SAVE_AGAIN_HINT : undefined}
              disabled={!url || row.isSaving}
              onClick={() => url && saveShownSetImages(designer, [{ url, number: index }])}
            >
              保存
            </Button>
            {row.canRedo && (
              <Button
                look="quiet"
                size="small"
                className={classNames(
                  !url && !redoReason && styles.useful,
                  row.prompt !== 'same' && styles.renewed,
                )}
                aria-label={`${redoLabel}第 ${index} 张图片`}
                tooltip={redoHint(row)}
                disabled={row.isNew ? row.obstacle : redoReason}
                onClickCapture={notePress}
                onClick={() => (row.isNew ? generateSet(designer, index) : redoSetImage(designer, index))}
              >
                {/* The long ones break before their last word. */}
                <span>
                  {redoLabel.slice(0, -2)}
                  <wbr />
                  {redoLabel.slice(-2)}
                </span>
              </Button>
            )}
          </div>
        </div>
        <Note>{url && row.error && '本次生成未完成，原图已保留'}</Note>
        <Note>{row.isMadeBefore && MADE_BEFORE}</Note>
        <Note>{isLastingRedoReason(redoReason) && redoReason}</Note>
      </td>
    </tr>
  );
});
