/*
 * Joins the routes for subaccounts, recharging and tickets into one part of the practice service.
 * It also adds a scenario that refuses tickets and two control endpoints, with which a test can
 * change an offer or answer as support.
 */
import { fields, text } from '../http/read';
import { Refusal } from '../http/refusals';
import type { Subject } from '../Subject';
import { findOffer } from './rechargePackages';
import { rechargeRoutes } from './rechargeRoutes';
import { subaccountRoutes } from './subaccountRoutes';
import { ticketsOf } from './Tickets';
import { ticketRoutes } from './ticketRoutes';

export const accountSubject: Subject = {
  routes: [...subaccountRoutes, ...rechargeRoutes, ...ticketRoutes],
  scenarios: {
    /** A new ticket is refused for its length, however short it is. */
    ticketTooLong: {
      on: { path: /^\/client\/tickets$/ },
      // The path also serves other methods; only a POST, which creates a ticket, is refused.
      before({ request }) {
        if (request.method === 'POST') throw new Refusal('ticketTooLong', 'scenario');
      },
    },
  },
  controls(app, current) {
    // Fields in the body overwrite those of the offer itself, and the others stay as they are.
    app.patch('/packages/:id', ({ params, body }) => {
      const offer = findOffer(current(), text(fields(params).id));
      if (!offer) throw new Error('No such package');
      return Object.assign(offer, fields(body));
    });
    app.post('/ticket-replies', ({ body }) => {
      const { ticket_id, content, status } = fields(body);
      const tickets = ticketsOf(current());
      // Without a `ticket_id` the first ticket matches, which is the newest of any account.
      const ticket = tickets.all.find(({ id }) => ticket_id === undefined || id === ticket_id);
      if (!ticket) throw new Error('No such ticket');
      tickets.answer(ticket, text(content, '已收到，正在处理。'), text(status, '已回复'));
      return { ticket_id: ticket.id };
    });
  },
};
