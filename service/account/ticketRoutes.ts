/*
 * Lets an account open tickets, list and read its own, and add messages to them. The handlers
 * check the whole input before they call the store behind `ticketsOf`, so a refused request leaves
 * no ticket or message behind. A ticket that names a package doubles as a report of payment, and
 * then needs an offer on sale and at least one uploaded proof.
 */
import type { Route, SignedInCall } from '../http/Call';
import { text } from '../http/read';
import { Refusal } from '../http/refusals';
import { findOffer } from './rechargePackages';
import { type Ticket, ticketsOf } from './Tickets';

const TYPES = [
  'recharge',
  'software_bug',
  'generation_failed',
  'billing_abnormal',
  'login_device_limited',
  'consultation',
];
const CONTENT_LIMIT = 4500;

/**
 * Shared by the list and the single ticket, which adds the messages themselves. `latest_reply_at`
 * is the time of the last message, or null when there is none.
 */
const ticketRecord = (ticket: Ticket) => ({
  ticket_id: ticket.id,
  type: ticket.type,
  title: ticket.title,
  status: ticket.status,
  latest_reply_at: ticket.messages.at(-1)?.created_at ?? null,
  admin_summary: ticket.summary,
  content: ticket.content,
  attachments: ticket.attachments,
  request_id: ticket.requestId,
});

/**
 * Serves new tickets and later messages alike. Exactly 4500 passes and 4501 is refused; `length`
 * counts UTF-16 units, so most emoji count as two or more.
 */
function readContent({ body }: SignedInCall): string {
  const content = text(body.content);
  if (!content) throw new Refusal('badRequest', 'no content');
  if (content.length > CONTENT_LIMIT) throw new Refusal('ticketTooLong');
  return content;
}

/** Every address must be one of the account's own uploads. */
function readUploads({ state, account, body }: SignedInCall, field: string): string[] {
  // A single address is treated as a list of one. A missing field becomes an empty list and
  // passes, so a caller that needs an upload has to test the length itself. One unknown address
  // refuses the whole list.
  const urls = [body[field] ?? []].flat().map(String);
  const own = [...state.uploads.assets.values()].filter(({ owner }) => owner === account);
  if (!urls.every((url) => own.some((asset) => asset.url === url))) throw new Refusal('assetUnknown', field);
  return urls;
}

function create(call: SignedInCall) {
  const { state, account, body } = call;
  const type = text(body.type);
  const title = text(body.title);
  const packageId = text(body.package_id);
  if (!TYPES.includes(type) || !title) throw new Refusal('badRequest', 'type or title');
  // The proofs are read only when the package is on sale. An address that is not the account's own
  // throws inside `readUploads`, while an empty list leads to the refusal below.
  if (
    packageId &&
    !(findOffer(state, packageId)?.can_purchase && readUploads(call, 'proof_urls').length > 0)
  ) {
    throw new Refusal('badRequest', 'a package must be on sale and come with a proof');
  }
  const facts = { type, title, content: readContent(call), attachments: readUploads(call, 'attachments') };
  const { id, requestId } = ticketsOf(state).create(account, facts);
  const message = packageId ? '已收到付款截图，通常在一个工作日内核对入账。' : '工单已收到';
  return { success: true, ticket_id: id, request_id: requestId, message };
}

const requestedTicket = ({ state, account, params }: SignedInCall) =>
  ticketsOf(state).find(account, params.id ?? '');

export const ticketRoutes: Route[] = [
  {
    method: 'GET',
    path: '/client/tickets',
    form: 'wrappable',
    handle: ({ state, account }) => ({ tickets: ticketsOf(state).list(account).map(ticketRecord) }),
  },
  { method: 'POST', path: '/client/tickets', form: 'wrappable', handle: create },
  {
    method: 'GET',
    path: '/client/tickets/:id',
    form: 'wrappable',
    handle(call: SignedInCall) {
      const ticket = requestedTicket(call);
      return { ...ticketRecord(ticket), messages: ticket.messages };
    },
  },
  {
    method: 'POST',
    path: '/client/tickets/:id/messages',
    form: 'wrappable',
    handle(call: SignedInCall) {
      // The lookup goes through the caller's account, and it comes before the content and the
      // attachments are checked.
      const ticket = requestedTicket(call);
      ticketsOf(call.state).addMessage(
        ticket,
        call.account.name,
        readContent(call),
        readUploads(call, 'attachments'),
      );
      return { success: true };
    },
  },
];
