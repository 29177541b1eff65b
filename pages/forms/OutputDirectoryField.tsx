import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { BusinessMode } from '../../contracts/values/businessMode';
import {
  defaultOutputDir,
  defaultOutputRootChangeEvent,
  initialOutputDir,
  outputFolderRefusal,
  rememberedDefaultOutputRoot,
  rememberedOutputDir,
  rememberOutputDir,
} from '../api/outputFolders';
import { selectFolder } from '../api/selectFolder';
import { makeScopeGuard } from '../base/makeScopeGuard';
import { Button } from '../ui/Button';
import { LabeledInputField } from '../ui/LabeledInputField';
import styles from './OutputDirectoryField.module.css';

interface FolderOptions {
  /** False for a default folder: it is shown but not remembered. */
  persist?: boolean;
}

/** Calls `show` with the page's folder, now and whenever a new root resets all pages' folders. */
function useInitialFolder(page: string, businessMode: BusinessMode, show: (folder: string) => void): void {
  const showInitial = useEffectEvent(show);
  useEffect(() => {
    const reset = () => showInitial(initialOutputDir(page, businessMode));
    reset();
    addEventListener(defaultOutputRootChangeEvent, reset);
    return () => removeEventListener(defaultOutputRootChangeEvent, reset);
  }, [page, businessMode]);
}

/** Where a page saves its results, for pages that show the folder their own way. */
export function useToolOutputDir(page: string, businessMode: BusinessMode) {
  const [folder, show] = useState(() => initialOutputDir(page, businessMode));
  useInitialFolder(page, businessMode, show);
  const setFolder = (value: string, { persist = true }: FolderOptions = {}) => {
    show(value);
    if (persist) rememberOutputDir(page, businessMode, value);
  };
  return [folder, setFolder] as const;
}

interface OutputDirectoryFieldProps {
  page: string;
  businessMode: BusinessMode;
  label?: string;
  disabled?: boolean;
  /** The field name under which forms read the folder. */
  name?: string;
  /** With it the page owns the value. */
  value?: string;
  onValueChange?: (folder: string, options?: FolderOptions) => void;
}

/** Where a page saves its results: typed, or chosen in the system's dialog. */
export function OutputDirectoryField({
  page,
  businessMode,
  label = '输出目录',
  disabled = false,
  name = 'param_output_dir_输出目录',
  value,
  onValueChange,
}: OutputDirectoryFieldProps) {
  const [kept, setKept] = useState('');
  const folder = value ?? kept;
  const propose = (proposed: string) => {
    setKept(proposed);
    onValueChange?.(proposed, { persist: false });
  };
  useInitialFolder(page, businessMode, propose);

  /** Identifies the page, so a late reply for another one is ignored. */
  const place = `${businessMode}:${page}`;
  const shownPlace = useRef<string>(null);
  const proposeLate = useEffectEvent(propose);
  useEffect(() => {
    shownPlace.current = place;
    const isCurrent = makeScopeGuard(undefined, () => shownPlace.current === place);
    const showDefault = (root: string) => {
      // Something may have been chosen meanwhile.
      if (!root || !isCurrent() || rememberedOutputDir(page, businessMode)) return;
      proposeLate(defaultOutputDir(page, businessMode, root));
    };
    if (!initialOutputDir(page, businessMode) && !rememberedDefaultOutputRoot())
      globalThis.orvanta?.getDefaultOutputRoot().then(showDefault, () => {});
    return () => {
      shownPlace.current = null;
    };
  }, [page, businessMode, place]);

  const change = (chosen: string) => {
    setKept(chosen);
    rememberOutputDir(page, businessMode, chosen);
    onValueChange?.(chosen);
  };
  const choose = async () => {
    const isCurrent = makeScopeGuard(undefined, () => shownPlace.current === place);
    const chosen = await selectFolder(folder);
    if (chosen && isCurrent()) change(chosen);
  };

  return (
    <div className={styles.row} data-field="folder">
      <LabeledInputField
        label={label}
        disabled={disabled}
        name={name}
        value={folder}
        title={folder}
        onChange={change}
        error={outputFolderRefusal(folder) && '请填写完整路径'}
      />
      <span className={styles.end} aria-hidden>
        <bdi>{folder}</bdi>
      </span>
      <Button disabled={disabled} onClick={choose}>
        选择
      </Button>
    </div>
  );
}
