import { Clapperboard, ScanFace, UserRound } from 'lucide-react';
import { formatExactPoints } from '../../../contracts/values/points';
import { useSelector } from '../../base/useSelector';
import { PaidButton } from '../../forms/price/PaidButton';
import { settledPrice, unknownPrice } from '../../forms/price/Price';
import { Button } from '../../ui/Button';
import { Checkbox } from '../../ui/Checkbox';
import { Collapsible } from '../../ui/Collapsible';
import { EmptyState } from '../../ui/EmptyState';
import { LabeledSelectField } from '../../ui/LabeledSelectField';
import { SectionHeader } from '../../ui/SectionHeader';
import { StatusChip } from '../../ui/StatusChip';
import { StatusLine } from '../../ui/StatusLine';
import { plainOptions } from '../../ui/selectOptions';
import { avatarCheckBlocker, missingForVideo, videoServiceBlocker } from '../blockers';
import page from '../DigitalHumanPage.module.css';
import { MediaActionButton } from '../media/MediaActionButton';
import { videoPriceText } from '../options/priceTexts';
import styles from '../Results.module.css';
import { type Studio, selectedReadyAudios } from '../Studio';
import { formNumbers, isFilmed, isOfForm } from '../studioForm';
import { formFields, PictureField } from './formFields';
import { StepLayout } from './StepLayout';
import { useVideoEstimate } from './useVideoEstimate';
import { VideoCard } from './VideoCard';

const pointsText = (points: string): string => (points ? formatExactPoints(points) : '-');

export function VideoStep({ studio }: { studio: Studio }) {
  const { form, options, busy } = useSelector(studio);
  const tracked = useSelector(studio.tracker);
  const { tts, video: videos } = tracked;
  const { text } = formFields(studio, form);
  const { photo, photoPassed, subtitles, subtitleStyle, ratio } = form;
  const audios = selectedReadyAudios(tts, form);
  // While they are being sent, they are the videos that the press asked for.
  const filmed = busy === 'video' ? 0 : audios.filter((audio) => isFilmed(audio, tracked)).length;
  const changed = audios.filter((audio) => !isOfForm(form, audio)).length;
  const closed = videoServiceBlocker(options);
  const blocker = missingForVideo(form, { listed: tts.length, selected: audios.length });
  const photoNote = photo.url ? `数字人图片已就绪：${photo.name}` : '选择清晰、无遮挡的正面照片';
  const ratios = options.aspectRatios.length > 0 ? options.aspectRatios : ['9:16', '1:1', '16:9'];

  // The ticked audios are what will be charged, whatever the script box holds.
  const scripts = audios.map(({ script }) => script);
  const estimate = useVideoEstimate(
    studio.client,
    (options.enabled && options.estimateEnabled ? scripts : []).map((script) => ({
      script,
      estimated_duration_seconds: formNumbers.duration(form.duration),
      ...(ratio && { aspect_ratio: ratio }),
      subtitle_enabled: subtitles,
      ...(subtitles && subtitleStyle && { subtitle_style: subtitleStyle }),
    })),
  );

  return (
    <StepLayout
      studio={studio}
      title="视频结果"
      count={`${videos.length} 条`}
      action={
        <Button size="small" disabled={busy !== null} onClick={studio.loadDigitalHumanHistory}>
          刷新结果
        </Button>
      }
      form={
        <>
          <SectionHeader title="人物素材" right={<small>单张正面人物图片</small>} />
          <div data-field="photo">
            <PictureField
              title={photo.url ? '更换人物图片' : '上传人物图片'}
              note={busy === 'avatar' ? '正在上传…' : photoNote}
              url={photo.url}
              icon={UserRound}
              disabled={busy !== null}
              onFile={studio.uploadAvatarImage}
            />
          </div>
          <div className={page.check}>
            <Button
              size="small"
              icon={ScanFace}
              disabled={
                avatarCheckBlocker(options) || (!photo.url && '请先上传图片后再质检。') || busy !== null
              }
              busy={busy === 'avatar_check'}
              onClick={studio.runAvatarCheck}
            >
              图片质检
            </Button>
            {photoPassed !== null && (
              <StatusChip
                label={photoPassed ? '图片可用' : '需更换图片'}
                tone={photoPassed ? 'success' : 'error'}
              />
            )}
          </div>
          <SectionHeader
            title="配音"
            right={
              <Button look="quiet" size="small" data-field="audio" onClick={() => studio.goTo('tts')}>
                重新选择
              </Button>
            }
          />
          <div className={page.summary}>
            已选 {audios.length} 条可用音频<small>每条生成一个视频</small>
          </div>
          {changed > 0 && (
            <StatusLine
              message={`${changed} 条音频与现在的文案或配音设置不同，视频以音频为准。`}
              tone="warning"
            />
          )}
          <Collapsible section title="视频设置" summary={`${ratio} · ${subtitles ? '开启字幕' : '无字幕'}`}>
            <div className={page.stack} data-field="subtitles">
              <LabeledSelectField
                label="比例"
                options={plainOptions([...new Set([...ratios, ratio])].filter(Boolean))}
                {...text('ratio')}
              />
              <LabeledSelectField
                label="字幕样式"
                disabled={!subtitles}
                options={options.subtitleStyles.map(({ id, name, enabled }) => ({
                  value: id,
                  label: name,
                  disabled: !enabled,
                }))}
                {...text('subtitleStyle')}
              />
              <Checkbox checked={subtitles} onChange={(checked) => studio.change({ subtitles: checked })}>
                开启字幕
              </Checkbox>
            </div>
          </Collapsible>
        </>
      }
      foot={
        <>
          <div data-field="authorized">
            <Checkbox checked={form.authorized} onChange={(authorized) => studio.change({ authorized })}>
              <small>我确认该数字人图片为本人所有或已获得授权使用。</small>
            </Checkbox>
          </div>
          <small>
            {filmed > 0 && `${filmed} 条音频已用于视频，再次生成会重新扣点；`}
            {estimate.detail ?? `${videoPriceText(options.rules)}，最终扣点以服务端返回为准`}
          </small>
          {estimate.error && <p className={styles.failure}>{estimate.error}</p>}
          <PaidButton
            label="生成视频"
            price={
              audios.length > 0
                ? {
                    ...unknownPrice,
                    points: estimate.points ?? '',
                    dearest: estimate.dearest ?? 0,
                    note: estimate.error ? settledPrice.note : '',
                    isAwaited: estimate.isAwaited,
                    wallet: 'video',
                  }
                : undefined
            }
            missing={blocker}
            disabled={closed || (busy !== null && '当前操作处理中，请稍后再提交。')}
            busy={busy === 'video'}
            onPress={studio.submitVideoTasks}
          />
        </>
      }
    >
      {videos.length === 0 && (
        <EmptyState
          icon={Clapperboard}
          title="视频会显示在这里"
          text="选好音频和人物图片后，点击生成视频。"
        />
      )}
      <ul className={styles.cards} aria-label="视频任务列表">
        {videos.map((task, index) => (
          <VideoCard
            key={task.id || task.requestId}
            task={task}
            name={task.id}
            title={`视频 ${index + 1}`}
            foot={
              <p className={styles.meta}>
                预计点数：{pointsText(task.estimatedPoints)} · 最终扣点：{pointsText(task.chargedPoints)}
              </p>
            }
          >
            <MediaActionButton open label="打开封面" url={task.coverUrl} fileName={`${task.id}.jpg`} />
          </VideoCard>
        ))}
      </ul>
    </StepLayout>
  );
}
