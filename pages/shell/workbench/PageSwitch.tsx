import { Suspense } from 'react';
import type { ScreenProps } from '../ScreenProps';
import { later, screens } from '../screens';
import styles from './PageSwitch.module.css';

/** Shows the page that a key stands for. */
export function PageSwitch(props: ScreenProps) {
  const Screen = screens[props.page] ?? later;
  return (
    <Suspense fallback={<p className={styles.loading}>正在加载 {props.title}...</p>}>
      <Screen {...props} />
    </Suspense>
  );
}
