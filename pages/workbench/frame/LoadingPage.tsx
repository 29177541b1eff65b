import styles from './LoadingPage.module.css';

export const LoadingPage = ({ title }: { title: string }) => (
  <p className={styles.loading}>正在加载 {title}...</p>
);
