/*
 * Handles recharge requests, support tickets and notifications. Notification calls name several
 * routes in order of preference and leave the choice to `firstAvailableRoute`. Ticket creation has
 * its own recovery: a text refused for its length is cut further and sent a second time.
 */
import { contentFieldText } from '../../../contracts/values/fieldText';
import { isTicketTooLongError, TICKET_CONTENT_LIMIT, truncateTicketContent } from '../limitTicketText';
import { firstAvailableRoute } from '../transport/firstAvailableRoute';
import { postMultipartFile } from '../transport/postMultipartFile';
import type { ServiceConnection } from '../transport/ServiceConnection';

/** "generation_failed", "recharge" or another type of the ticket centre. */
export interface Ticket {
  type: string;
  title: string;
  content: string;
  related_task_id?: string;
  /** Addresses of uploaded files. */
  attachments?: string[];
  client_version?: string;
  device_id?: string;
  package_id?: string;
  proof_urls?: string[];
}

const TICKET_CONTENT_RETRY_LIMIT = 2600;
/**
 * Tells the reader of the ticket that the diagnostic text was shortened for a second attempt.
 */
const RETRY_NOTE = '\n\n[首次提交诊断内容超长，已用精简内容自动重试。]';

/** Recharge packages, tickets and notifications. */
export const supportCalls = (service: ServiceConnection) => ({
  fetchRechargePackages: () =>
    service.strict.get('/client/recharge/packages?include_video=true', { unwrap: false }),
  submitRechargeRequest: (request: { package_id: string }) =>
    service.post('/client/recharge/requests', { package_id: request.package_id.trim() }),
  uploadRechargeProof: (file: File) =>
    postMultipartFile(service.apiUrl('/client/recharge/proof'), file, 'recharge_proof', service.accessToken),

  listTickets: () => service.strict.get('/client/tickets'),
  getTicket: (id: string | number) => service.strict.get(`/client/tickets/${encodeURIComponent(String(id))}`),
  replyTicket: (id: string | number, reply: { content: string; attachments: string[] }) =>
    service.strict.post(`/client/tickets/${encodeURIComponent(String(id))}/messages`, reply),

  /** A ticket that is refused as too long is retried once, shortened. */
  async createTicket(request: Ticket) {
    // Takes the balance and charge fields out of the ticket before it is sent. The cast is needed
    // because `Ticket` doesn't declare them, though a wider object may carry them.
    const { balance, charged_points, commission, charged, ...ticket } = request as Ticket &
      Record<string, unknown>;
    const send = (shortened: typeof ticket) => service.strict.post('/client/tickets', shortened);
    try {
      // The `await` keeps a rejection inside this `try`; a bare `return` would bypass the retry.
      return await send(truncateTicketContent(ticket, TICKET_CONTENT_LIMIT));
    } catch (error) {
      if (!isTicketTooLongError(error)) throw error;
      // Starts again from the full content, not from the text cut for the first attempt, and adds
      // the note before the smaller limit is applied.
      const content = contentFieldText(ticket.content) + RETRY_NOTE;
      // Runs outside the `try`, so a second refusal reaches the caller and there is no third
      // attempt.
      return send(truncateTicketContent({ ...ticket, content }, TICKET_CONTENT_RETRY_LIMIT));
    }
  },

  fetchNotifications: () =>
    firstAvailableRoute(
      ['notifications', 'announcements', 'system-notifications'].map(
        (name) => () => service.strict.get(`/client/${name}`),
      ),
    ),
  /** Without ids: all of them. */
  markNotificationsRead(ids: readonly (string | number)[] = []) {
    // Ids are sent as trimmed text without blanks: [' 7 ', '', 8] becomes ['7', '8'].
    const named = ids.map((id) => String(id).trim()).filter(Boolean);
    // The same list goes out under two names, and the same body is used for whichever route is
    // tried.
    const body = named.length > 0 ? { notification_ids: named, ids: named } : {};
    return firstAvailableRoute(
      ['notifications/read', 'notifications/read-all', 'announcements/read'].map(
        (path) => () => service.post(`/client/${path}`, body),
      ),
    );
  },
  fetchTicketNoticeState: () =>
    firstAvailableRoute(
      ['notifications/unread?scope=tickets', 'tickets/unread', 'tickets/notifications'].map(
        (path) => () => service.get(`/client/${path}`),
      ),
    ),
  markTicketNoticesRead: () =>
    firstAvailableRoute([
      () => service.post('/client/notifications/read', { scope: 'tickets' }),
      () => service.post('/client/tickets/notifications/read', {}),
      () => service.post('/client/tickets/read', {}),
    ]),
});
