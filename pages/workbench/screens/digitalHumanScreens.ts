import { type ScreenRows, screen } from './screen';

export const digitalHumanScreens: ScreenRows = {
  digital_human: screen(async () => (await import('../../digital-human/DigitalHumanPage')).DigitalHumanPage),
};
