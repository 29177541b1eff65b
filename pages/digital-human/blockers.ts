/*
 * Turns the service options and the form into one notice about what blocks an action. The option
 * checks chain with `||`, so the broadest cause is told first; the form check is separate and also
 * names the field to fill in.
 */
import { hasHttpScheme } from '../../contracts/values/addresses';
import type { Missing } from '../forms/useMissingField';
import { CHANNEL_CLOSED, digitalHumanFailure } from './digitalHumanErrors';
import type { DigitalHumanOptions } from './options/readOptions';
import type { StudioForm } from './studioForm';

/** Each function answers why an action can't run, or an empty text. */

export const SERVICE_OFF = '数字人口播服务暂未开通，请联系管理员配置。';
export const NO_VOICES = '音色暂未开通，请联系管理员配置真实音色后再生成。';
export const NO_SCRIPT = '请先填写或生成口播文案。';

/**
 * `reason` may carry provider or key details, so digitalHumanFailure replaces such wording with
 * the fallback.
 */
const closedText = ({ reason }: DigitalHumanOptions, fallback: string): string =>
  reason ? digitalHumanFailure(reason, fallback).text : fallback;

const serviceBlocker = (options: DigitalHumanOptions): string =>
  options.enabled ? '' : closedText(options, SERVICE_OFF);

export const scriptBlocker = (options: DigitalHumanOptions): string =>
  serviceBlocker(options) || (options.scriptEnabled ? '' : 'AI 口播文案服务暂未开通，请联系管理员配置。');

export const avatarCheckBlocker = (options: DigitalHumanOptions): string =>
  serviceBlocker(options) || (options.avatarCheckEnabled ? '' : '图片质检服务暂未开通，请联系管理员配置。');

export const voiceBlocker = (options: DigitalHumanOptions): string =>
  serviceBlocker(options) || (options.voices.length > 0 ? '' : NO_VOICES);

/**
 * Voices come first: with the service on, no voices and video off, the answer is NO_VOICES.
 */
export const videoServiceBlocker = (options: DigitalHumanOptions): string =>
  voiceBlocker(options) || (options.videoEnabled ? '' : closedText(options, CHANNEL_CLOSED));

/** What the form still needs for a video. */
export function missingForVideo(
  form: StudioForm,
  audios: { listed: number; selected: number },
): Missing | undefined {
  // Only the first gap is told. With 3 listed and 0 selected it asks for a choice; with 0 listed,
  // for new or reloaded audio.
  if (audios.selected === 0) {
    const text = audios.listed > 0 ? '请选择一个已完成的音频。' : '请先生成或刷新历史音频。';
    return { text, field: 'audio' };
  }
  if (!hasHttpScheme(form.photo.url)) return { text: '请先上传数字人图片。', field: 'photo' };
  if (form.subtitles && !form.subtitleStyle)
    return { text: '服务端未返回可用字幕样式，请先关闭字幕或等待配置返回。', field: 'subtitles' };
  // Reusing a history record resets this consent, so it must be given again.
  return form.authorized
    ? undefined
    : { text: '请确认该人物图片为本人或已获得合法授权后再提交生成。', field: 'authorized' };
}
