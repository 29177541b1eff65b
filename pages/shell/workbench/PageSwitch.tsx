import { Suspense } from 'react';
import type { ScreenProps } from '../ScreenProps';
import { developmentScreens } from '../screens/developmentScreens';
import { screenFor } from '../screens/screens';
import styles from './PageSwitch.module.css';

/** Shows the page that a key stands for. */
export function PageSwitch({ developmentPage = '', ...props }: ScreenProps & { developmentPage?: string }) {
  const Screen = developmentScreens[developmentPage]?.Screen ?? screenFor(props.page);
  return (
    <Suspense fallback={<p className={styles.loading}>正在加载 {props.title}...</p>}>
      <Screen {...props} />
    </Suspense>
  );
}
