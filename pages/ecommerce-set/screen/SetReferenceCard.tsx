import { X } from 'lucide-react';
import { useState } from 'react';
import {
  type EcommerceSetReference,
  SET_REFERENCE_ROLES,
  type SetReferenceRole,
} from '../../../contracts/ecommerce-set/setReferences';
import { RemoveReferenceDialog } from '../../forms/composer/RemoveReferenceDialog';
import { Button } from '../../ui/Button';
import { classNames } from '../../ui/classNames';
import { IconButton } from '../../ui/IconButton';
import { onFirstClick } from '../../ui/onFirstClick';
import { Picture } from '../../ui/Picture';
import select from '../../ui/Select.module.css';
import { Tooltip } from '../../ui/Tooltip';
import { removeReference, setReferenceRole, UPLOADING_MESSAGE } from '../form/referenceActions';
import { isNameLost } from '../form/renamePhotos';
import type { SetDesigner } from '../state/SetDesigner';
import styles from './SetReferenceCard.module.css';

interface SetReferenceCardProps {
  designer: SetDesigner;
  reference: EcommerceSetReference;
  /** The list has no product image yet. */
  offersProductRole: boolean;
  isUploading: boolean;
  isLocked: boolean;
  onReplace: () => void;
}

export function SetReferenceCard(props: SetReferenceCardProps) {
  const { designer, reference, offersProductRole, isUploading, isLocked, onReplace } = props;
  const { id, token, role, fileName, thumbnailUrl, preview_url } = reference;
  const [isRemoving, setRemoving] = useState(false);
  return (
    <li className={styles.card} data-token={token}>
      <Tooltip text={isUploading ? UPLOADING_MESSAGE : `${fileName} · 点击替换`}>
        <button
          type="button"
          className={styles.thumbnail}
          aria-label={`替换${token}`}
          aria-disabled={isUploading || undefined}
          onClick={isUploading ? undefined : onReplace}
        >
          <Picture src={thumbnailUrl || preview_url} alt="" ratio="1" width={48} />
        </button>
      </Tooltip>
      <span className={styles.token}>{token}</span>
      <IconButton
        icon={X}
        size="small"
        label={`删除${token}`}
        className={styles.remove}
        onClick={onFirstClick(() =>
          isNameLost(designer.state, reference) ? setRemoving(true) : removeReference(designer, id),
        )}
      />
      <select
        className={classNames(select.select, styles.role)}
        aria-label={`${token}用途`}
        value={role}
        onChange={(event) => setReferenceRole(designer, id, event.currentTarget.value as SetReferenceRole)}
      >
        {Object.entries(SET_REFERENCE_ROLES).map(([value, label]) => (
          <option key={value} value={value}>
            {value === 'product' ? '商品图（必填）' : label}
          </option>
        ))}
      </select>
      {isRemoving && (
        <RemoveReferenceDialog
          label={token}
          onConfirm={() => removeReference(designer, id)}
          onClose={() => setRemoving(false)}
        />
      )}
      {offersProductRole && (
        <Button
          size="small"
          className={styles.promote}
          aria-label={`将${token}设为商品图`}
          disabled={isLocked}
          onClick={() => setReferenceRole(designer, id, 'product')}
        >
          设为商品图
        </Button>
      )}
    </li>
  );
}
