import { customerMessage } from '../../contracts/errors/customerMessage';
import type { Message } from '../ui/Tone';

export const failureMessage = (error: unknown): Message => ({ text: customerMessage(error), tone: 'error' });
