import { later, type ScreenRows } from './screen';

export const digitalHumanScreens: ScreenRows = {
  digital_human: later, // digital-human/DigitalHumanPage
};
