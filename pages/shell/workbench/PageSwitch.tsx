import { Suspense } from 'react';
import type { ScreenProps } from '../ScreenProps';
import { developmentScreens } from '../screens/developmentScreens';
import { comingSoonScreen, screens } from '../screens/screens';
import styles from './PageSwitch.module.css';

/** Shows the page that a key stands for. */
export function PageSwitch({ developmentPage = '', ...props }: ScreenProps & { developmentPage?: string }) {
  const Screen = developmentScreens[developmentPage]?.Screen ?? screens[props.page] ?? comingSoonScreen;
  return (
    <Suspense fallback={<p className={styles.loading}>正在加载 {props.title}...</p>}>
      <Screen {...props} />
    </Suspense>
  );
}
