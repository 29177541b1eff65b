import { copyText } from '../../ui/copyText';
import type { Message } from '../../ui/Tone';

/** Copies a text, trimmed, and says how that went. */
export async function copyWithNotice(label: string, text: string): Promise<Message> {
  const outcome = await copyText(text.trim());
  if (outcome === 'copied') return { text: `${label}已复制`, tone: 'success' };
  return outcome === 'empty'
    ? { text: '暂无可复制内容', tone: 'warning' }
    : { text: '复制失败，请手动选择文本', tone: 'error' };
}
