import { HomeDashboard } from '../home/HomeDashboard';
import { type ScreenRows, screenWith } from './screen';

export const homeScreens: ScreenRows = {
  // Always the first page, so it is bundled with the workbench.
  dashboard: HomeDashboard,
  guide: screenWith(
    async () => (await import('../features/HelpGuidePage')).HelpGuidePage,
    ({ onNavigate, onReturnFromGuide, manualChapter, onManualChapterChange }) => ({
      onNavigate,
      onReturn: onReturnFromGuide,
      chapter: manualChapter,
      onChapterChange: onManualChapterChange,
    }),
  ),
};
