// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { beginAccountScope } from '../../base/accountScope';
import { upsertGenerationTask } from '../../tasks/records/generationTaskStore';
import { aTask } from '../../tasks/testing/aTask';
import { RecentFailedTasks } from './RecentFailedTasks';
import { TicketCenter } from './TicketCenter';
import { failedTaskTicketContent } from './ticketDiagnostics';

test('a click before the tickets are read sends no second one for its task', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  beginAccountScope({ actor_user_id: 1 });
  upsertGenerationTask(aTask({ id: 'white-1', status: '生成失败' }));
  const wording = { publicTaskStatus: String, publicTaskFailureMessage: String };
  const sent = { ticket_id: 'T7', content: failedTaskTicketContent({ id: 'white-1' }, wording) };
  const client = { listTickets: async () => [sent], getTicket: async () => sent };
  const center = new TicketCenter(client as unknown as ApiClient, {} as AccountSession);
  const submit = vi.spyOn(center, 'submitFailedTaskTicket');
  const place = document.createElement('div');
  const root = createRoot(place);
  await act(async () => root.render(<RecentFailedTasks center={center} />));
  const click = () => act(async () => place.querySelector('button')?.click());
  await click();
  await act(async () => void (await center.refresh()));
  await click();
  expect(submit).not.toHaveBeenCalled();
  expect(center.getState().open?.id).toBe('T7');
  await act(async () => root.unmount());
  vi.unstubAllGlobals();
});
