import { later, type ScreenRows } from './screen';

export const canvasScreens: ScreenRows = {
  canvas: later, // canvas/CanvasStudioPage
};
