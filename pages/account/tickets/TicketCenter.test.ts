import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { transportError } from '../../../contracts/errors/transportError';
import type { ApiClient } from '../../api/ApiClient';
import { beginAccountScope } from '../../base/accountScope';
import { watchKeys } from '../../base/pressSeries';
import { openReply, TicketCenter } from './TicketCenter';

vi.mock('../../api/uploads/uploads', () => ({ uploadFiles: async () => [] }));

beforeEach(() => {
  vi.stubGlobal('sessionStorage', { getItem: () => null });
});
afterEach(() => vi.unstubAllGlobals());

function ticketCenter() {
  const tickets = ['T1', 'T2'].map((id) => ({ id, title: id, summary: '' }));
  const messages: { content: string }[] = [];
  const client = {
    listTickets: vi.fn(async () => ({ tickets })),
    getTicket: vi.fn(async () => ({ messages })),
    replyTicket: vi.fn(async () => ({})),
    markTicketNoticesRead: vi.fn(async () => ({})),
  };
  const center = new TicketCenter(client as unknown as ApiClient, { access_token: 't', actor_user_id: 1 });
  return { center, tickets, messages, ...client };
}

test('answers are marked as read only once they are on screen', async () => {
  const { center, tickets, messages, listTickets, markTicketNoticesRead } = ticketCenter();
  listTickets.mockRejectedValueOnce(transportError('network_error'));
  expect(await center.show()).toBe(false);
  expect(center.getState()).toMatchObject({ loadFailed: true, message: { tone: 'error' } });
  expect(markTicketNoticesRead).not.toHaveBeenCalled();
  expect(await center.show()).toBe(true);
  expect(center.getState().message.text).toBe('');
  expect(markTicketNoticesRead).toHaveBeenCalledOnce();

  await center.openTicket(center.getState().tickets[0] ?? null);
  messages.push({ content: '已入账' });
  await center.show();
  expect(center.getState()).toMatchObject({ messages: [{ content: '已入账' }], message: { text: '' } });
  // The open ticket hides the list.
  Object.assign(tickets[1] ?? {}, { summary: '请补充截图' });
  await center.show();
  expect(center.getState().message.text).toContain('T2');
});

test('a reply that arrived although its answer was lost is not sent again', async () => {
  const { center, messages, replyTicket } = ticketCenter();
  await center.show();
  await center.openTicket(center.getState().tickets[0] ?? null);
  messages.push({ content: '好的' });
  center.changeReply({ content: '好的' });
  replyTicket.mockImplementationOnce(async () => {
    messages.push({ content: '好的' });
    throw transportError('network_error');
  });
  await center.sendTicketReply();
  await center.sendTicketReply();
  expect(replyTicket).toHaveBeenCalledOnce();
  expect(center.getState().message).toEqual({ text: '回复已提交。', tone: 'success' });
});

test('what is typed and attached while a reply is being sent stays', async () => {
  const { center, replyTicket } = ticketCenter();
  await center.show();
  await center.openTicket(center.getState().tickets[0] ?? null);
  const [bill, invoice] = ['账单.png', '发票.png'].map((name) => new File(['-'], name)) as [File, File];
  center.changeReply({ content: '好的', files: [bill] });
  const next = { content: '另外，发票怎么开？', files: [invoice] };
  replyTicket.mockImplementationOnce(async () => {
    center.changeReply({ ...next, files: [bill, invoice] });
    return {};
  });
  await center.sendTicketReply();
  expect(openReply(center.getState())).toEqual(next);
  await center.sendTicketReply();
  expect(openReply(center.getState()).content).toBe('');
});

test('the ticket of a new recharge opens, also when the list first fails to load', async () => {
  const { center, listTickets } = ticketCenter();
  vi.stubGlobal('sessionStorage', { getItem: () => JSON.stringify({ ticketId: 'T2' }) });
  listTickets.mockRejectedValueOnce(transportError('network_error'));
  await center.show();
  await center.show();
  expect(center.getState().open?.id).toBe('T2');
  // Going back to the list and to the page later doesn't open it again.
  await center.openTicket(null);
  await center.show();
  expect(center.getState().open).toBe(null);
});

test('the ticket of a new recharge leaves a user alone who writes another one by then', async () => {
  const page = new EventTarget();
  watchKeys(page as Window);
  vi.stubGlobal('sessionStorage', { getItem: () => JSON.stringify({ ticketId: 'T2' }) });
  const { center, listTickets } = ticketCenter();
  listTickets.mockRejectedValueOnce(transportError('network_error'));
  const showing = center.show();
  page.dispatchEvent(Object.assign(new Event('keydown'), { key: 'a', getModifierState: () => false }));
  await showing;
  await center.show();
  expect(center.getState()).toMatchObject({ open: null, notice: { ticketId: 'T2' } });
});

test('a slow load that fails, or brings older messages, changes nothing after a newer one', async () => {
  const { center, messages, listTickets, getTicket } = ticketCenter();
  await center.show();
  let fail = (_error: Error) => {};
  listTickets.mockReturnValueOnce(new Promise((_, reject) => (fail = reject)));
  const showing = center.show();
  await center.refresh();
  fail(transportError('request_timeout'));
  await showing;
  expect(center.getState()).toMatchObject({ loadFailed: false, message: { text: '' } });

  let answer = (_reply: { messages: { content: string }[] }) => {};
  getTicket.mockReturnValueOnce(new Promise((done) => (answer = done)));
  const opening = center.openTicket(center.getState().tickets[0] ?? null);
  messages.push({ content: '好的' });
  await center.refresh();
  answer({ messages: [] });
  await opening;
  expect(center.getState().messages).toMatchObject([{ content: '好的' }]);
});

test('the prefilled title follows the type until the user writes another', () => {
  const { center } = ticketCenter();
  const titleFor = (type: string) => {
    center.changeType(type);
    return center.getState().draft.title;
  };
  expect([titleFor('billing_abnormal'), titleFor('consultation')]).toEqual(['扣点异常', '功能咨询']);
  center.changeDraft({ title: '发票怎么开' });
  expect(titleFor('recharge')).toBe('发票怎么开');
});

test('a ticket that was not sent is there again after the next sign-in, for the same account, without its files', async () => {
  const signInAs = (actor_user_id: number) => {
    beginAccountScope({ actor_user_id });
    return ticketCenter().center;
  };
  signInAs(1).changeDraft({ content: '扣了两次点', files: [new File([], 'a.png')] });
  expect(signInAs(2).getState().draft.content).toBe('');
  expect(signInAs(1).getState().draft).toMatchObject({ content: '扣了两次点', files: [] });
});
