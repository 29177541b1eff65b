import { type Ref, useMemo } from 'react';
import {
  type EcommerceSetReference,
  SET_REFERENCE_ROLES,
} from '../../../contracts/ecommerce-set/setReferences';
import type { ComposerImageRef } from '../../forms/composer/ComposerImageRef';
import { PromptEditor, type PromptEditorHandle } from '../../forms/composer/PromptEditor';
import editor from '../../forms/composer/PromptEditor.module.css';
import { usePromptHistory } from '../../forms/composer/usePromptHistory';
import { classNames } from '../../ui/classNames';
import styles from './MentionPromptEditor.module.css';

/** The notes show a chip's label, the prompts its token. */
type EditorKind = 'notes' | 'prompt';

export function chipOf(reference: EcommerceSetReference, kind: EditorKind): ComposerImageRef {
  const { id, role, token, label, thumbnailUrl, preview_url } = reference;
  const roleLabel = SET_REFERENCE_ROLES[role];
  return {
    id,
    role,
    url: thumbnailUrl || preview_url,
    insertedToken: token,
    label: kind === 'notes' ? label : token,
    // The menu after "@" shows this under the label.
    fileName: kind === 'notes' ? `${token} · ${roleLabel}` : roleLabel,
  };
}

interface MentionPromptEditorProps {
  ref?: Ref<PromptEditorHandle>;
  kind: EditorKind;
  label: string;
  value: string;
  assets: readonly EcommerceSetReference[];
  placeholder: string;
  onChange: (text: string) => void;
}

/** Plain text in which tokens such as "@图片1" are shown as chips. */
export function MentionPromptEditor(props: MentionPromptEditorProps) {
  const { ref = null, kind, label, value, assets, placeholder, onChange } = props;
  const references = useMemo(() => assets.map((asset) => chipOf(asset, kind)), [assets, kind]);
  const history = usePromptHistory(value, references);
  return (
    <div className={classNames(editor.frame, styles.frame, styles[kind])}>
      {kind === 'prompt' && (
        <span className={styles.caption} aria-hidden>
          逐图提示词
        </span>
      )}
      <PromptEditor
        ref={ref}
        typedTokens
        label={label}
        placeholder={placeholder}
        prompt={value}
        onPromptChange={(text) => onChange(kind === 'prompt' ? text.replace(/\n{3,}/g, '\n\n') : text)}
        history={history}
        references={references}
        className={styles.text}
      />
    </div>
  );
}
