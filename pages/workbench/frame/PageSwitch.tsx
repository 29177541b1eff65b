import { Suspense } from 'react';
import type { ScreenProps } from '../ScreenProps';
import { developmentScreens } from '../screens/developmentScreens';
import { screenFor } from '../screens/screens';
import { LoadingPage } from './LoadingPage';

/** Renders the screen of a page key. */
export function PageSwitch({ developmentPage = '', ...props }: ScreenProps & { developmentPage?: string }) {
  const Screen = developmentScreens[developmentPage]?.Screen ?? screenFor(props.page);
  return (
    <Suspense fallback={<LoadingPage title={props.title} />}>
      <Screen {...props} />
    </Suspense>
  );
}
