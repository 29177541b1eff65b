import { CircleAlert, CircleCheck, Info, TriangleAlert } from 'lucide-react';
import { classNames } from './classNames';
import { Ring } from './Ring';
import styles from './StatusLine.module.css';
import type { Tone } from './Tone';
import tones from './tones.module.css';

const signs = { neutral: Info, success: CircleCheck, warning: TriangleAlert, error: CircleAlert };

/** Tried in this order, for "已下线" is no success. */
const words = {
  error:
    /失败|无法|失效|过期|错误|异常|超时|下线|停用|禁用|暂停|未成功|未能|未返回|未取得|不支持|不存在|不足|不能|不可|请先|请重新/,
  working: /处理中|生成中|上传中|提交中|保存中|排队中|等待|自动刷新|继续查询|稍后查看状态|正在/,
  success: /成功|已/,
};

/**
 * Guesses the tone from the words, for texts that come without one. Whoever writes a message knows its tone
 * and should hand it over instead.
 */
export function messageTextClass(message: string): 'success' | 'working' | 'error' {
  const tones = ['error', 'working', 'success'] as const;
  return tones.find((tone) => words[tone].test(message)) ?? 'error';
}

interface StatusLineProps {
  /** Nothing is drawn while it is empty. */
  message: string;
  tone?: Tone;
  className?: string;
}

/** One message of a page, read aloud when it changes. */
export function StatusLine({ message, tone = messageTextClass(message), className }: StatusLineProps) {
  const Sign = tone === 'working' ? null : signs[tone];
  return (
    <div role={tone === 'error' ? 'alert' : 'status'}>
      {message && (
        <p className={classNames(styles.line, tones[tone], className)}>
          {Sign ? <Sign aria-hidden /> : <Ring />}
          <span>{message}</span>
        </p>
      )}
    </div>
  );
}
