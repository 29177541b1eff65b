import { type ScreenRows, screen } from './screen';

export const templateScreens: ScreenRows = {
  templates: screen(
    async () => (await import('../../templates/library/TemplateLibraryPage')).TemplateLibraryPage,
  ),
};
