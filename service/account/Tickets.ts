/*
 * Keeps the support tickets of the practice service in memory, in one list for all accounts.
 * Accounts reach their own through `list` and `find`, while `answer` plays the part of support.
 * Tickets are changed in place, so whoever holds one sees later messages and states.
 */
import { Refusal } from '../http/refusals';
import type { Account } from '../state/Accounts';
import type { Clock } from '../state/Clock';
import { subjectState } from '../state/subjectState';

interface TicketMessage {
  sender: string;
  content: string;
  attachments: string[];
  created_at: string;
}

export interface Ticket {
  id: string;
  owner: Account;
  type: string;
  title: string;
  content: string;
  attachments: string[];
  /** Only recharge tickets have one. */
  requestId: string;
  status: string;
  /** The latest answer of support. */
  summary: string;
  unread: boolean;
  messages: TicketMessage[];
}

type NewTicket = Pick<Ticket, 'type' | 'title' | 'content' | 'attachments'>;

/** The support tickets of all accounts, newest first. */
class Tickets {
  readonly all: Ticket[] = [];
  private readonly clock: Clock;

  constructor(clock: Clock) {
    this.clock = clock;
  }

  list(owner: Account): Ticket[] {
    // Owners are compared as objects, so an equal copy of an account would find nothing.
    return this.all.filter((ticket) => ticket.owner === owner);
  }

  find(owner: Account, id: string): Ticket {
    const ticket = this.list(owner).find((candidate) => candidate.id === id);
    if (!ticket) throw new Refusal('unknownRecord', id);
    // The ticket of another account is refused just like one that does not exist.
    return ticket;
  }

  create(owner: Account, facts: NewTicket): Ticket {
    const day = this.clock.stamp().slice(2, 10).replaceAll('-', '');
    // The running number counts the tickets of all accounts and does not restart each day. The
    // third ticket ends in `003`. Numbers stay unique as long as nothing is taken out of `all`.
    const number = `${day}${String(this.all.length + 1).padStart(3, '0')}`;
    const isRecharge = facts.type === 'recharge';
    const ticket: Ticket = {
      ...facts,
      id: `T${number}`,
      owner,
      requestId: isRecharge ? `R${number}` : '',
      status: isRecharge ? '待核对' : '处理中',
      summary: '',
      unread: false,
      messages: [],
    };
    // Added at the front, which keeps the newest first for `list` and for anyone who takes the
    // first match.
    this.all.unshift(ticket);
    return ticket;
  }

  addMessage(ticket: Ticket, sender: string, content: string, attachments: string[] = []): void {
    ticket.messages.push({ sender, content, attachments, created_at: this.clock.stamp() });
  }

  /** An answer of support. */
  answer(ticket: Ticket, content: string, status: string): void {
    this.addMessage(ticket, '管理员', content);
    // The summary repeats the message just added.
    Object.assign(ticket, { status, summary: content, unread: true });
  }
}

/**
 * Each service state has its own tickets, numbered by its own clock.
 */
export const ticketsOf = subjectState(({ clock }) => new Tickets(clock));
