import { Component, type ErrorInfo, type ReactNode } from 'react';
import { Button } from '../ui/Button';
import styles from './RendererErrorBoundary.module.css';

/** Replaces everything when a screen can't be drawn. Reloading starts again at the sign-in screen. */
export class RendererErrorBoundary extends Component<{ children: ReactNode }, { message: string }> {
  override state = { message: '' };

  static getDerivedStateFromError() {
    return { message: '界面暂时无法显示，请重新加载后重试。' };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    console.error('[renderer-error]', error, componentStack);
  }

  override render() {
    const { message } = this.state;
    if (!message) return this.props.children;
    return (
      <main className={styles.page}>
        <div className={styles.card} role="alert">
          <h1>界面需要重新加载</h1>
          <p>{message}</p>
          <Button look="strong" onClick={() => location.reload()}>
            重新加载
          </Button>
        </div>
      </main>
    );
  }
}
