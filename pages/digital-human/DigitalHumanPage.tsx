import { ChevronRight, RefreshCw } from 'lucide-react';
import { Fragment, useEffect, useMemo, useState } from 'react';
import type { AccountSession } from '../api/AccountSession';
import type { ApiClient } from '../api/ApiClient';
import { useLoadWhenShown } from '../base/useLoadWhenShown';
import { useSelector } from '../base/useSelector';
import { Button } from '../ui/Button';
import { ConfirmDialog } from '../ui/ConfirmDialog';
import { HiddenHeading } from '../ui/HiddenHeading';
import { WalletContext } from '../ui/RechargeLink';
import { StatusChip } from '../ui/StatusChip';
import { StatusLine } from '../ui/StatusLine';
import styles from './DigitalHumanPage.module.css';
import { MediaContext } from './media/MediaContext';
import type { DigitalHumanOptions } from './options/readOptions';
import { Studio } from './Studio';
import { ScriptStep } from './steps/ScriptStep';
import { VideoStep } from './steps/VideoStep';
import { VoiceStep } from './steps/VoiceStep';

const STEPS = [
  { id: 'script', label: '1 文案', View: ScriptStep },
  { id: 'tts', label: '2 配音', View: VoiceStep },
  { id: 'video', label: '3 视频', View: VideoStep },
] as const;

/** The header's chips: why the page isn't ready, and why it makes no videos. */
function serviceStates(options: DigitalHumanOptions, error: string): string[] {
  const states: string[] = [];
  if (!options.enabled) states.push('服务未开放');
  else if (!options.received) states.push(error ? '配置未返回' : '等待配置');
  if (options.received && options.voices.length === 0) states.push('音色未配置');
  else if (!options.enabled || !options.videoEnabled) states.push('视频合成未开放');
  return states;
}

interface DigitalHumanPageProps {
  title: string;
  apiClient: ApiClient;
  session: AccountSession;
}

/** Turns a script, a voice and a photo into a talking video. */
export function DigitalHumanPage({ title, apiClient, session }: DigitalHumanPageProps) {
  const [studio] = useState(() => new Studio(apiClient));
  const [mediaFailed, setMediaFailed] = useState(false);
  const { step, options, loadingOptions, optionsError } = useSelector(studio);
  const accessToken = session.access_token;
  const media = useMemo(() => ({ accessToken, onFailure: () => setMediaFailed(true) }), [accessToken]);
  useEffect(() => studio.tracker.start(), [studio]);
  useLoadWhenShown(studio.loadDigitalHumanOptions);

  const acknowledge = () => setMediaFailed(false);
  return (
    <div className={styles.page}>
      <div className={styles.bar}>
        <HiddenHeading>{title}</HiddenHeading>
        <nav aria-label="数字人口播步骤">
          {STEPS.map(({ id, label }, index) => (
            <Fragment key={id}>
              {index > 0 && <ChevronRight aria-hidden />}
              <button
                type="button"
                aria-current={id === step ? 'step' : undefined}
                onClick={() => studio.goTo(id)}
              >
                {label}
              </button>
            </Fragment>
          ))}
        </nav>
        {serviceStates(options, optionsError).map((state) => (
          <StatusChip key={state} label={state} tone="warning" />
        ))}
        <Button
          look="quiet"
          size="small"
          icon={RefreshCw}
          aria-label="刷新配置"
          busy={loadingOptions}
          onClick={studio.loadDigitalHumanOptions}
        >
          刷新
        </Button>
      </div>
      <StatusLine message={optionsError} tone="error" className={styles.error} />
      <MediaContext value={media}>
        <WalletContext value={step === 'video' ? 'video' : 'image'}>
          {STEPS.map(({ id, View }) => id === step && <View key={id} studio={studio} />)}
        </WalletContext>
      </MediaContext>
      {mediaFailed && (
        <ConfirmDialog
          title="无法获取文件"
          description="媒体文件暂不可用，请稍后重试。"
          confirmLabel="我知道了"
          cancelLabel={null}
          onConfirm={acknowledge}
          onCancel={acknowledge}
        />
      )}
    </div>
  );
}
