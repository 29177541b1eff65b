import { Hourglass } from 'lucide-react';
import styles from './ComingSoonPage.module.css';

/** Stands where a page will be. */
export function ComingSoonPage({ title, reason = '该功能待开放' }: { title: string; reason?: string }) {
  return (
    <section className={styles.page}>
      <div className={styles.card}>
        <Hourglass aria-hidden />
        <h1>{title}</h1>
        <p>{reason}</p>
        <small>暂时无法使用，当前不会提交任务或产生扣点。</small>
      </div>
    </section>
  );
}
