import { hasHttpScheme } from '../../contracts/values/addresses';
import { CHANNEL_CLOSED, digitalHumanFailure } from './digitalHumanErrors';
import type { DigitalHumanOptions } from './options/readOptions';
import type { StudioForm } from './studioForm';

/** Each function answers why an action can't run, or an empty text. */

export const SERVICE_OFF = '数字人口播服务暂未开通，请联系管理员配置。';
export const NO_VOICES = '音色暂未开通，请联系管理员配置真实音色后再生成。';
export const NO_SCRIPT = '请先填写或生成口播文案。';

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

export function videoSubmitBlocker(
  options: DigitalHumanOptions,
  form: StudioForm,
  audios: { listed: number; selected: number },
): string {
  if (voiceBlocker(options)) return voiceBlocker(options);
  if (!options.videoEnabled) return closedText(options, CHANNEL_CLOSED);
  if (audios.selected === 0)
    return audios.listed > 0 ? '请选择一个已完成的音频。' : '请先生成或刷新历史音频。';
  if (!hasHttpScheme(form.photo.url)) return '请先上传数字人图片。';
  if (form.subtitles && !form.subtitleStyle) return '服务端未返回可用字幕样式，请先关闭字幕或等待配置返回。';
  return form.authorized ? '' : '请确认该人物图片为本人或已获得合法授权后再提交生成。';
}
