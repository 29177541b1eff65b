/*
 * Reads a streamed reply as a series of checked events. Each chunk is decoded and added to the
 * held text, complete frames are cut off at blank lines, and each frame is parsed and validated
 * before the callback sees it. One parser serves one stream, since it carries unfinished text from
 * push to push, and finish must come last to detect a stream that broke off.
 */
import { UserRefusal } from '../../../contracts/errors/customerMessage';

const AGENT_STREAM_EVENTS = [
  'message.started',
  'message.delta',
  'tool.started',
  'tool.progress',
  'tool.completed',
  'tool.failed',
  'tool.local.required',
  'credit.charged',
  'done',
] as const;

export interface AgentStreamEvent {
  event: (typeof AGENT_STREAM_EVENTS)[number];
  turn_id: string;
  seq: number;
  [field: string]: unknown;
}

const MAX_HELD_CHARACTERS = 1_000_000;

/** Turns the bytes of one Server-Sent Events stream into validated events, however they are split. */
export class SseFrameParser {
  /**
   * With fatal set, malformed UTF-8 throws instead of turning into replacement characters.
   */
  readonly #decoder = new TextDecoder('utf-8', { fatal: true });
  #held = '';

  push(bytes: Uint8Array): AgentStreamEvent[] {
    // The stream option keeps the bytes of a half-received character for the next push.
    return this.#cut(this.#decoder.decode(bytes, { stream: true }));
  }

  finish(): AgentStreamEvent[] {
    const events = this.#cut(this.#decoder.decode());
    // An unfinished comment may be dropped, but any other remainder is a frame that was cut short.
    const rest = this.#held.trim();
    this.#held = '';
    if (rest && !rest.startsWith(':')) throw new UserRefusal('回复流中断，正在恢复完整记录');
    return events;
  }

  #cut(text: string): AgentStreamEvent[] {
    this.#held += text;
    // Measured before the split, so complete frames from the same push count as well.
    if (this.#held.length > MAX_HELD_CHARACTERS) throw new UserRefusal('回复事件过大');
    const frames = this.#held.split(/\r?\n\r?\n/);
    // The piece after the last blank line may still grow: "a\n\nb" yields frame a and holds b.
    this.#held = frames.pop() ?? '';
    return frames.flatMap((frame) => parseFrame(frame) ?? []);
  }
}

function parseFrame(frame: string): AgentStreamEvent | null {
  const lines = frame.split(/\r?\n/);
  const values = (prefix: string) =>
    lines
      .filter((line) => line.startsWith(prefix))
      .map((line) => line.slice(prefix.length).replace(/^ /, ''));
  const data = values('data:').join('\n');
  // Frames of comments alone have no data and yield no event.
  if (!data) return null;
  const event = parseObject(data);
  // The event line is optional, but when present it must agree with the name inside the JSON.
  const name = values('event:')[0]?.trim() || event.event;
  const isNamed = AGENT_STREAM_EVENTS.includes(event.event) && name === event.event;
  const isPlaced = typeof event.turn_id === 'string' && event.turn_id && Number.isSafeInteger(event.seq);
  if (!isNamed || !isPlaced || event.seq < 1) throw new UserRefusal('回复事件信息不完整');
  return event;
}

function parseObject(data: string): AgentStreamEvent {
  try {
    // An array gets through here and is refused later, as it has no event name.
    const value = JSON.parse(data);
    if (typeof value === 'object' && value !== null) return value;
  } catch {
    // Refused below.
  }
  throw new UserRefusal('回复事件格式异常');
}

/** Hands every event of a streamed reply to the callback, in order. */
export async function readEventStream(
  reply: Response,
  onEvent: (event: AgentStreamEvent) => void | Promise<void>,
): Promise<void> {
  if (!reply.ok || !reply.headers.get('content-type')?.includes('text/event-stream') || !reply.body) {
    throw new UserRefusal('Agent 流式服务暂不可用');
  }
  const parser = new SseFrameParser();
  const reader = reply.body.getReader();
  try {
    for (let chunk = await reader.read(); !chunk.done; chunk = await reader.read()) {
      // Waiting for the callback keeps the events in order and delays the next read until it is
      // done.
      for (const event of parser.push(chunk.value)) await onEvent(event);
    }
    for (const event of parser.finish()) await onEvent(event);
  } finally {
    // Also runs when parsing or the callback throws, so the rest of the reply is not left
    // streaming. A failure to cancel is ignored, as it would hide the first error.
    await reader.cancel().catch(() => {});
    reader.releaseLock();
  }
}
