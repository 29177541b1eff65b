import { later, type ScreenRows } from './screen';

export const accountScreens: ScreenRows = {
  account: later, // account/AccountPage
  points: later, // account/UsagePage
  recharge: later, // account/RechargePage
  tickets: later, // account/TicketCenterPage
};
