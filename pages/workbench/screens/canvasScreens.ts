import { type ScreenRows, screen } from './screen';

export const canvasScreens: ScreenRows = {
  canvas: screen(async () => (await import('../../canvas/CanvasStudioPage')).CanvasStudioPage),
};
