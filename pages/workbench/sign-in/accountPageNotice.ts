import type { Message } from '../../ui/Tone';

/** What the sign-in screen says once an account page was opened in the browser, or could not be. */
export async function accountPageNotice(page: string, opening: Promise<void>): Promise<Message> {
  try {
    await opening;
    return { text: `已打开网页${page}，请在完成后返回客户端。`, tone: 'success' };
  } catch {
    return { text: '账号网页暂时无法打开，请检查网络后重试', tone: 'error' };
  }
}
