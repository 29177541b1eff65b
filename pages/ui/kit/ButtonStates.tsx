import { Copy, RefreshCw, Settings } from 'lucide-react';
import { Fragment } from 'react';
import { Badge } from '../Badge';
import { Button } from '../Button';
import { CopyActionButton } from '../CopyActionButton';
import { FeedbackButton } from '../FeedbackButton';
import { IconButton } from '../IconButton';
import styles from './kit.module.css';

const looks = [
  { title: '强', look: 'strong', label: '生成', busyText: '提交中' },
  { title: '常规', look: 'plain', label: '选择', busyText: '保存中' },
  { title: '轻', look: 'quiet', label: '查看', busyText: '刷新中' },
  { title: '危险', look: 'plain', danger: true, label: '删除', busyText: '删除中' },
] as const;

const wait = () => new Promise((done) => setTimeout(done, 300));

export function ButtonStates() {
  return (
    <section className={styles.stack}>
      <h2>按钮</h2>
      <div className={styles.buttons}>
        {looks.map(({ title, label, ...button }) => (
          <Fragment key={title}>
            <span>{title}</span>
            <Button {...button}>{label}</Button>
            <Button {...button} busy>
              {label}
            </Button>
            <Button {...button} disabled>
              {label}
            </Button>
            <Button {...button} disabled="请先上传商品图">
              {label}
            </Button>
            <Button {...button} size="small" icon={RefreshCw} busyText="">
              {label}
            </Button>
          </Fragment>
        ))}
      </div>
      <div className={styles.row}>
        <Button size="large" look="strong">
          立即生成图片
        </Button>
        <IconButton icon={Settings} label="设置菜单" />
        <IconButton icon={Copy} label="复制" size="small" look="plain" />
        <IconButton icon={Copy} label="复制" disabled="没有内容" />
        <CopyActionButton label="复制标题" onClick={() => {}} />
        <FeedbackButton action={wait}>保存模板</FeedbackButton>
        <FeedbackButton
          action={async () => {
            await wait();
            throw new Error('network_error');
          }}
        >
          会失败
        </FeedbackButton>
        <Badge count={2} />
        <Badge count={12} />
      </div>
    </section>
  );
}
