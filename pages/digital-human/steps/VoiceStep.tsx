import { AudioLines } from 'lucide-react';
import { useEffect, useState } from 'react';
import { formatExactPoints } from '../../../contracts/values/points';
import { isServerQuoteEnabled, useFeaturePermissions } from '../../api/serverQuote';
import { useShown } from '../../base/shown';
import { useSelector } from '../../base/useSelector';
import { PaidButton } from '../../forms/price/PaidButton';
import { unknownPrice } from '../../forms/price/Price';
import { usePrice } from '../../forms/price/usePrice';
import { Button } from '../../ui/Button';
import { Checkbox } from '../../ui/Checkbox';
import { Collapsible } from '../../ui/Collapsible';
import { EmptyState } from '../../ui/EmptyState';
import { LabeledInputField } from '../../ui/LabeledInputField';
import { LabeledSelectField } from '../../ui/LabeledSelectField';
import { SectionHeader } from '../../ui/SectionHeader';
import { StatusChip } from '../../ui/StatusChip';
import { StatusLine } from '../../ui/StatusLine';
import { NO_SCRIPT, NO_VOICES, voiceBlocker } from '../blockers';
import page from '../DigitalHumanPage.module.css';
import { MediaActionButton } from '../media/MediaActionButton';
import { ResultPlayer } from '../media/ResultPlayer';
import { emotionsForVoice } from '../options/groupVoices';
import { countScriptChars, localTtsPoints, ttsPriceText } from '../options/priceTexts';
import { loadVoicePreviews } from '../options/voicePreviews';
import styles from '../Results.module.css';
import { type Studio, selectedReadyAudios } from '../Studio';
import {
  EMPTY_FORM,
  isFilmed,
  listedAudios,
  planVoices,
  scriptsForVoicing,
  type VoicePlan,
  voiceRequest,
} from '../studioForm';
import { isReadyAudio, taskOutcome, taskStatusChip } from '../tasks/DigitalHumanTask';
import { formFields } from './formFields';
import { HideButton, StepLayout } from './StepLayout';
import { TaskFailure } from './VideoCard';
import { VoiceBrowser } from './VoiceBrowser';

function orderNote({ asked, isAnew }: VoicePlan, listed: number): string {
  if (isAnew) return '这些文案已有音频，再次生成会重新扣点；';
  const others = listed - asked.length;
  if (others === 0) return '';
  return asked.length > 0
    ? `本次生成 ${asked.length} 条，其余 ${others} 条不重复生成；`
    : '音频正在生成，完成后会自动更新；';
}

export function VoiceStep({ studio }: { studio: Studio }) {
  const { form, options, busy } = useSelector(studio);
  const tracked = useSelector(studio.tracker);
  const { tts: audios } = tracked;
  const { text, number } = formFields(studio, form);
  const listed = scriptsForVoicing(form);
  const plan = planVoices(form, audios);
  const isUnderWay = listed.length > 0 && plan.asked.length === 0;
  // Without its price, the button would move while an impatient user clicks on it.
  const scripts = isUnderWay ? listed : plan.asked;
  const selected = selectedReadyAudios(audios, form);
  const emotions = emotionsForVoice(options, form.voiceId).map(({ id, name }) => ({
    value: id,
    label: name,
  }));
  /** Of the folded fields, those that were changed: they may be from before a restart. */
  const changed = [
    form.speed !== EMPTY_FORM.speed && `语速 ${form.speed}`,
    form.volume !== EMPTY_FORM.volume && `音量 ${form.volume}`,
    emotions.slice(1).find(({ value }) => value === form.emotionId)?.label,
  ].filter(Boolean);
  const [previews, setPreviews] = useState<ReadonlyMap<string, string>>(new Map());
  useEffect(() => void loadVoicePreviews().then(setPreviews), []);
  const hasVoices = options.voices.length > 0;
  const voice = options.voices.find(({ id }) => id === form.voiceId);
  const script = form.script.trim();
  const isLeftOut = script !== '' && !listed.includes(script);

  const permissions = useFeaturePermissions(studio.client, useShown());
  const isQuoted = isServerQuoteEnabled(permissions, 'digital_human_tts', 'tts');
  const quote = usePrice(
    studio.client,
    (isQuoted ? scripts : []).map((script) => ({
      make: () => ({ task_type: 'digital_human_tts', ...voiceRequest(form, script).body }),
      count: 1,
    })),
  );
  const prices = scripts.map((script) => localTtsPoints(script, options.rules));
  const points = prices.reduce((sum, price) => sum + price, 0);
  const estimate =
    points > 0
      ? { ...unknownPrice, points: formatExactPoints(points), dearest: Math.max(...prices) }
      : undefined;
  const tick = (id: string, ticked: boolean) =>
    studio.change({
      audioIds: ticked ? [...form.audioIds, id] : form.audioIds.filter((other) => other !== id),
    });

  return (
    <StepLayout
      studio={studio}
      title="音频任务"
      count={`已选 ${selected.length} 条`}
      action={
        <Button size="small" disabled={busy !== null} onClick={studio.loadTtsHistory}>
          刷新历史音频
        </Button>
      }
      form={
        <>
          <SectionHeader title="选择音色" right={previews.size > 0 && <small>试听免费</small>} />
          <div className={page.summary}>
            {listed.length} 条文案 · {countScriptChars(listed.join(''))} 字{voice && ` · ${voice.name}`}
            <Button look="quiet" size="small" onClick={() => studio.goTo('script')}>
              修改文案
            </Button>
          </div>
          {isLeftOut && <StatusLine message="文案框的内容不在清单中，不会配音。" tone="warning" />}
          {hasVoices ? (
            <VoiceBrowser
              previews={previews}
              voices={options.voices}
              voiceId={form.voiceId}
              onSelect={(voiceId) => studio.change({ voiceId })}
            />
          ) : (
            <small>没有可用音色，配置后会在这里显示中文音色名。</small>
          )}
          {options.received && !hasVoices && <p className={styles.failure}>{NO_VOICES}</p>}
          <Collapsible section title="配音设置" summary={changed.join(' · ') || '语速、音量与情绪'}>
            <div className={page.pair}>
              <LabeledInputField label="语速" align="end" {...number('speed', 0.5, 2, 0.1)} />
              <LabeledInputField label="音量" align="end" {...number('volume', 0.2, 2, 0.1)} />
              <LabeledSelectField
                label="情绪"
                disabled={emotions.length === 0}
                note={hasVoices && emotions.length === 0 ? '当前音色暂不支持情绪' : ''}
                options={emotions.length > 0 ? emotions : [{ value: '', label: '情绪暂未开通' }]}
                {...text('emotionId')}
              />
            </div>
          </Collapsible>
        </>
      }
      foot={
        <>
          {audios.some(isReadyAudio) && selected.length === 0 && <small>在右侧勾选已完成的音频。</small>}
          <small>
            {orderNote(plan, listed.length)}
            {!isQuoted && `${ttsPriceText(options.rules)}，`}最终扣点以服务端返回为准
          </small>
          <PaidButton
            label="生成音频"
            look={selected.length > 0 ? 'plain' : undefined}
            price={isQuoted ? quote : estimate}
            missing={scripts.length === 0 ? { text: NO_SCRIPT } : undefined}
            disabled={voiceBlocker(options) || busy !== null || isUnderWay}
            busy={busy === 'tts'}
            onPress={() => void studio.submitTtsTasks(form)}
            beside={
              <Button
                look="strong"
                size="large"
                disabled={
                  selected.length === 0 &&
                  (audios.length > 0
                    ? '请选择一个已完成的音频后再进入视频合成。'
                    : '请先生成或刷新历史音频。')
                }
                onClick={() => studio.goTo('video')}
              >
                下一步：合成视频
              </Button>
            }
          />
        </>
      }
    >
      {audios.length === 0 && (
        <EmptyState icon={AudioLines} title="还没有音频" text="选择音色后生成，或刷新历史音频。" />
      )}
      <ul className={styles.rows}>
        {listedAudios(form, audios).map((audio, index) => (
          <li key={audio.id}>
            <div className={styles.head}>
              <Checkbox
                checked={selected.includes(audio)}
                disabled={!isReadyAudio(audio)}
                onChange={(ticked) => tick(audio.id, ticked)}
              >
                <b>音频 {index + 1}</b>
              </Checkbox>
              <StatusChip {...taskStatusChip(audio)} />
              {isFilmed(audio, tracked) && <StatusChip label="已用于视频" />}
              <p className={styles.meta}>{audio.id}</p>
              <MediaActionButton label="下载音频" url={audio.audioUrl} fileName={`${audio.id}.mp3`} />
              <HideButton studio={studio} task={audio} />
            </div>
            <p className={styles.excerpt}>{audio.script}</p>
            {audio.audioUrl && <ResultPlayer kind="audio" url={audio.audioUrl} />}
            {taskOutcome(audio) === 'done' && audio.audioUrl && !isReadyAudio(audio) && (
              <p className={styles.failure}>这条音频缺少文案或音色信息，请刷新历史音频后重新选择。</p>
            )}
            {taskOutcome(audio) === 'unfinished' && (
              <p className={styles.meta}>音频生成完成后才能进入视频合成。</p>
            )}
            <TaskFailure task={audio} />
          </li>
        ))}
      </ul>
    </StepLayout>
  );
}
