import { PassThrough } from 'node:stream';
import { alreadySent, type Call } from '../http/Call';
import { orderedValue } from '../scenarios/ScenarioBook';
import type { Turn } from './Turn';

/** Answers with the turn's events after `afterSeq`, and stays open until the turn ends. */
export function streamTurn(call: Call, turn: Turn, afterSeq: number): typeof alreadySent {
  const ordered = (name: string) => {
    const value = orderedValue(call, name);
    return value === null ? Infinity : Number(value) || 3;
  };
  const [cutAfter, skippedSeq] = [ordered('streamCut'), ordered('streamGap')];
  const silentAfter = ordered('streamSilent');
  const body = new PassThrough();
  let next = afterSeq;

  function flush(): void {
    const last = Math.min(turn.events.length, afterSeq + Math.min(cutAfter, silentAfter));
    for (const event of turn.events.slice(next, last)) {
      if (event.seq !== skippedSeq) body.write(`event: ${event.event}\ndata: ${JSON.stringify(event)}\n\n`);
    }
    next = Math.max(next, last);
    if (next - afterSeq >= silentAfter) return;
    if (!turn.hasEnded && next - afterSeq < cutAfter) return;
    turn.changes.off('change', flush);
    call.entry.outcome = 'answered';
    body.end();
  }

  // A comment frame sends the headers at once, also for a turn that is still queued.
  body.write(': open\n\n');
  turn.changes.on('change', flush);
  call.reply.raw.once('close', () => turn.changes.off('change', flush));
  call.entry.status = 200;
  call.reply.header('content-type', 'text/event-stream; charset=utf-8').send(body);
  flush();
  return alreadySent;
}
