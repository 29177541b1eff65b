import { type ScreenRows, screen } from './screen';

const usage = screen(async () => (await import('../../account/usage/UsagePage')).UsagePage);

export const accountScreens: ScreenRows = {
  account: screen(async () => (await import('../../account/centre/AccountPage')).AccountPage),
  points: usage,
  recharge: screen(async () => (await import('../../account/recharge/RechargePage')).RechargePage),
  tickets: screen(async () => (await import('../../account/tickets/TicketCenterPage')).TicketCenterPage),
  usage,
};
