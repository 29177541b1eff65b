import { errorText } from '../../contracts/errors/customerMessage';
import { isContentTooLongText } from '../../contracts/errors/describeHttpError';

/** The service refuses longer tickets. */
export const TICKET_CONTENT_LIMIT = 4500;
const CUT_NOTE = '\n\n[诊断内容过长，客户端已自动截断。]';

/** The trimmed text; a longer one is cut so that it ends with the note and is exactly as long as allowed. */
export function limitTicketText(text: string, limit = TICKET_CONTENT_LIMIT, note = CUT_NOTE): string {
  const trimmed = text.trim();
  return trimmed.length <= limit ? trimmed : trimmed.slice(0, Math.max(0, limit - note.length)) + note;
}

/** A content that fits is left as it is, blanks included. */
export function truncateTicketContent<Ticket extends { content?: unknown }>(
  ticket: Ticket,
  limit: number,
): Ticket {
  const { content } = ticket;
  const fits = typeof content !== 'string' || content.trim().length <= limit;
  return fits ? ticket : { ...ticket, content: limitTicketText(content, limit) };
}

export const isTicketTooLongError = (error: unknown): boolean => isContentTooLongText(errorText(error));
