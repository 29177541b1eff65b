import { Download } from 'lucide-react';
import { useRef, useState } from 'react';
import { recordText } from '../../../contracts/values/fieldText';
import type { AppVersionInfo } from '../../api/calls/appVersion';
import { clientVersion } from '../../api/clientVersion';
import { normalizeExternalUrl, openExternalLink } from '../../api/openExternalLink';
import { Button } from '../../ui/Button';
import { Collapsible } from '../../ui/Collapsible';
import { Dialog } from '../../ui/Dialog';
import { StatusLine } from '../../ui/StatusLine';
import { noMessage } from '../../ui/Tone';
import styles from './AppUpdateDialog.module.css';
import {
  skipAppUpdate,
  updateDownloadUrl,
  updateForceFlag,
  updateLatestVersion,
  updateSizeText,
} from './appUpdate';
import { downloadVerifiedUpdate } from './downloadVerifiedUpdate';

/** Without a digest, the installer is left to the browser: see `downloadVerifiedUpdate`. */
const BROWSER_STEPS = [
  ['先下载安装包', '点击“下载安装包”，在浏览器中完成下载。下载时可以继续使用软件。'],
  ['保存工作并退出软件', '确认下载完成，保存正在编辑的内容，再点击“退出软件”。'],
  ['运行下载的安装包', '退出软件后，运行已下载的安装包，按安装向导完成更新。'],
];

const OWN_STEPS = [
  ['先保存工作', '保存正在编辑的内容。安装包下载完成后，安装程序会立即启动。'],
  ['下载安装包', '点击“下载安装包”，软件会自动下载并校验。'],
  ['退出软件并安装', '安装程序启动后，点击“退出软件”，再按安装向导完成更新。'],
];

/** Offers a newer release. A forced one can't be dismissed. */
export function AppUpdateDialog({ info, onClose }: { info: AppVersionInfo; onClose: () => void }) {
  const [step, setStep] = useState<'idle' | 'downloading' | 'quitting'>('idle');
  const [status, setStatus] = useState(noMessage);
  const steps = useRef<HTMLOListElement>(null);
  const forced = updateForceFlag(info);
  const url = normalizeExternalUrl(updateDownloadUrl(info));
  const size = updateSizeText(info);
  const changes = recordText(info, ['changelog'], '建议更新到最新版本后继续使用。')
    .split(/\r?\n/)
    .filter((line) => line.trim());

  const download = async () => {
    setStep('downloading');
    setStatus(noMessage);
    try {
      const result = await downloadVerifiedUpdate(info);
      // The user has put the update off meanwhile.
      if (!steps.current) return;
      if (result.ok) {
        setStatus({ text: '安装包 SHA-256 校验通过，正在启动安装程序……', tone: 'success' });
        await orvanta.openPath(result.path);
      } else if (result.reason === 'verify-failed') {
        setStatus({ text: result.message, tone: 'error' });
      } else {
        await openExternalLink(url);
        setStatus({ text: '已打开下载页面。请等待下载完成，保存工作后再退出软件并安装。', tone: 'neutral' });
      }
    } catch {
      setStatus({ text: '下载页面暂时无法打开，请联系管理员获取安装包。', tone: 'error' });
    }
    setStep('idle');
  };

  const quit = () => {
    setStep('quitting');
    setStatus(noMessage);
    orvanta.quitAppForUpdate().catch(() => {
      setStep('idle');
      setStatus({ text: '退出失败。请保存当前工作，并手动退出Orvanta后再安装。', tone: 'error' });
    });
  };

  const skip = () => {
    skipAppUpdate(info);
    onClose();
  };

  return (
    <Dialog
      title={recordText(info, ['title'], '发现新版本')}
      description={`当前版本 ${clientVersion} → 最新版本 ${updateLatestVersion(info) || '新版本'}`}
      closeLabel="关闭更新提醒"
      onClose={forced ? undefined : onClose}
      width={464}
      footer={
        <div className={styles.foot}>
          <StatusLine message={status} className={styles.line} />
          <div className={styles.buttons}>
            <Button
              wide
              disabled={step !== 'idle'}
              busy={step === 'quitting'}
              busyText="正在退出…"
              onClick={quit}
            >
              退出软件
            </Button>
            <Button
              wide
              look="strong"
              icon={Download}
              disabled={!url || step !== 'idle'}
              busy={step === 'downloading'}
              busyText="正在下载并校验…"
              onClick={download}
            >
              下载安装包
            </Button>
          </div>
          {!url && (
            <StatusLine message="请联系管理员获取安装包。" tone="error" className={styles.noAddress} />
          )}
          {!forced && (
            <div className={styles.links}>
              <Button look="quiet" size="small" onClick={onClose}>
                稍后再说
              </Button>
              <Button look="quiet" size="small" onClick={skip}>
                跳过本次
              </Button>
            </div>
          )}
        </div>
      }
    >
      {forced && <StatusLine message="请完成更新后继续使用。" tone="warning" className={styles.line} />}
      <ol ref={steps} className={styles.steps}>
        {(info.sha256 ? OWN_STEPS : BROWSER_STEPS).map(([title, text]) => (
          <li key={title}>
            <b>{title}</b>
            <p>{text}</p>
          </li>
        ))}
      </ol>
      <Collapsible title="更新内容">
        {changes.map((line, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a fixed text, whose lines may repeat
          <p key={index} className={styles.change}>
            {line}
          </p>
        ))}
      </Collapsible>
      {size && <p className={styles.size}>{size}</p>}
    </Dialog>
  );
}
