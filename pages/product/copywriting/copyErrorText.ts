import { customerMessage } from '../../../contracts/errors/customerMessage';

/** `customerMessage` in the words of copywriting, for errors that the API client has not worded already. */
export function copyErrorText(error: unknown): string {
  const text = customerMessage(error);
  if (/接口暂不可用|HTTP (?:404|405|501)/i.test(text)) return '文案生成暂不可用，请稍后重试';
  const isEnglish = /insufficient balance/i.test(text) && !text.includes('余额不足');
  return isEnglish ? '主账号余额不足，请充值后再试' : text;
}
