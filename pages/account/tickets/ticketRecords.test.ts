/*
 * Checks how a ticket is found again, for a pending recharge and for a failed task. The tickets
 * are made by `ticketRecords`, so its reading of ids is tested along with the search.
 */
import { expect, test } from 'vitest';
import { failedTaskTicketContent } from './ticketDiagnostics';
import { ticketOfPendingRecharge, ticketOfTask, ticketRecords } from './ticketRecords';

/**
 * The first ticket has no request field, so its own id '112' is searched instead.
 */
const tickets = ticketRecords([
  { id: 112, type: 'consultation' },
  { ticket_id: 'T9', request_id: 'recharge-34' },
  { ticket_id: 'T5', request_id: 12 },
]);

// '12' also occurs in '112', hence the number 'T5' has to be tried first. An empty request id must
// find nothing, though '' is contained in every string.
test.each([
  // A newer ticket's number contains the request's.
  [{ ticketId: 'T5', requestId: '12' }, 'T5'],
  [{ ticketId: '', requestId: '34' }, 'T9'],
  [{ ticketId: 'T8', requestId: '' }, undefined],
])('the recharge %o is found as %s', (notice, id) => {
  expect(ticketOfPendingRecharge(tickets, { ...notice, message: '' })?.id).toBe(id);
});

test('a failed task finds the ticket that was sent for it', () => {
  const wording = { publicTaskStatus: String, publicTaskFailureMessage: String };
  const content = failedTaskTicketContent({ id: 'batch-10' }, wording);
  const sent = ticketRecords([{ ticket_id: 'T7', content }]);
  expect(ticketOfTask(sent, 'batch-10')?.id).toBe('T7');
  // 'batch-1' is the beginning of 'batch-10'; only the newline after the id keeps them apart.
  expect(ticketOfTask(sent, 'batch-1')).toBeUndefined();
});
