import { Folder } from 'lucide-react';
import { useEffect, useState } from 'react';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import {
  markDefaultOutputRootPrompted,
  rememberDefaultOutputRoot,
  rememberedDefaultOutputRoot,
} from '../../api/outputFolders';
import { selectFolder } from '../../api/selectFolder';
import { wait } from '../../base/wait';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { StatusLine } from '../../ui/StatusLine';
import styles from './DefaultOutputSetupDialog.module.css';

const UNREADABLE = '无法读取默认目录，请选择保存路径。';

/** Returns why the folder could not be stored, if so. */
function keep(path: string): string {
  try {
    rememberDefaultOutputRoot(path);
    if (path.trim()) markDefaultOutputRootPrompted();
    return '';
  } catch (error) {
    return failureMessage(error).text;
  }
}

/** Asks once where results are saved. Closing the dialog takes the folder that it shows. */
export function DefaultOutputSetupDialog({ onClose }: { onClose: () => void }) {
  const [path, setPath] = useState(rememberedDefaultOutputRoot);
  const [notice, setNotice] = useState('');
  const [error, setError] = useState('');
  const [busy, setBusy] = useState(false);

  useEffect(() => {
    let here = true;
    const show = (proposed: string) => {
      if (!here) return;
      if (proposed) setPath((chosen) => chosen || proposed);
      else setNotice(UNREADABLE);
    };
    orvanta.getDefaultOutputRoot().then(show, () => show(''));
    return () => {
      here = false;
    };
  }, []);

  const accept = async (folder: string) => {
    // A drive in the network may never answer.
    const check = folder && Promise.race([orvanta.canSaveInto(folder).catch(() => true), wait(3000)]);
    const isRefused = (await check) === false;
    const refusal = isRefused ? `无法在这个目录中保存文件，请选择其他目录：${folder}` : keep(folder);
    setError(refusal);
    if (!refusal) onClose();
  };
  // Full storage must not lock the user in: the second attempt to leave succeeds.
  const close = () => (error ? onClose() : accept(path));
  const choose = async () => {
    setBusy(true);
    const folder = await selectFolder(path);
    setBusy(false);
    if (folder) await accept(folder);
  };

  return (
    <Dialog
      title="设置默认保存路径"
      description="生成完成后会自动保存到默认路径，避免忘记点击保存。不同工作区会自动按国内/跨境和功能分类建文件夹。"
      width={392}
      onClose={close}
    >
      <div className={styles.box}>
        <small>当前默认路径</small>
        <p>
          <Folder aria-hidden />
          <span>{path || notice || '正在读取系统目录…'}</span>
        </p>
      </div>
      <StatusLine message={error} tone="error" className={styles.error} />
      <div className={styles.buttons}>
        <Button look="strong" disabled={!path || busy} onClick={() => accept(path)}>
          使用当前路径
        </Button>
        <Button busy={busy} busyText="正在打开" onClick={choose}>
          选择保存路径
        </Button>
      </div>
    </Dialog>
  );
}
