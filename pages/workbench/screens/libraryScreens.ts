import { type ScreenRows, screen } from './screen';

export const libraryScreens: ScreenRows = {
  asset_library: screen(async () => (await import('../../library/AssetLibraryPage')).AssetLibraryPage),
  style_library: screen(async () => (await import('../../library/StyleLibraryPage')).StyleLibraryPage),
};
