import type { ImageRequestTexts } from '../../tasks/generation-v2/ImageRequestContext';
import { publicTaskFailureMessage } from '../../tasks/records/taskDisplay';

/** How the image page words the steps of a Vessa 3.5 request. */
export const vessa35Texts: ImageRequestTexts = {
  quoted: '已收到服务端报价，正在提交生成',
  totalInvalid: '生成金额不完整，无法确认总价，本次未提交',
  alreadyAccepted: '请求已经受理或记录缺失，结果会自动更新',
  sending: '提交中，正在确认任务状态',
  quoteChanged: '服务端价格已更新，本项未提交',
  unverified: '任务状态异常，请联系支持',
  rejected: '生成请求未受理',
  cancelled: '已取消尚未提交的请求，没有提交生成',
  failed: publicTaskFailureMessage,
};
