import { later, type ScreenRows } from './screen';

export const templateScreens: ScreenRows = {
  templates: later, // templates/TemplateLibraryPage
};
