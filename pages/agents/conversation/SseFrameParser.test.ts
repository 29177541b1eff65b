/*
 * Checks that the parser's events do not depend on where the bytes are cut, and that malformed or
 * unfinished frames are refused with the right message.
 */
import fc from 'fast-check';
import { expect, test } from 'vitest';
import { SseFrameParser } from './SseFrameParser';

const event = (seq: unknown, more = {}) => ({
  event: 'message.delta',
  turn_id: 't',
  seq,
  text: '你好😀',
  ...more,
});
const frame = (data: unknown) => `data: ${JSON.stringify(data)}\n\n`;

function parse(text: string, cuts: number[] = []) {
  const bytes = new TextEncoder().encode(text);
  const parser = new SseFrameParser();
  // Cuts wrap round the length, and repeated ones give empty pieces: with 10 bytes, 3 and 13 both
  // cut at 3.
  const ends = [...cuts.map((cut) => cut % bytes.length).sort((a, b) => a - b), bytes.length];
  const events = ends.flatMap((end, index) => parser.push(bytes.slice(ends[index - 1] ?? 0, end)));
  return [...events, ...parser.finish()];
}

test('gives the same events however the bytes are split', () => {
  // Breaks the JSON after its first comma into two data lines, which the parser must join again.
  const twoLines = JSON.stringify(event(2)).replace(',', ',\r\ndata:');
  const text = `: open\n\n${frame(event(1))}event: message.delta\r\ndata:${twoLines}\r\n\r\n${frame(event(3))}: bye`;
  const expected = [event(1), event(2), event(3)];
  // The text is shorter than 600 bytes, so this cuts at each byte, even inside characters and line
  // ends.
  expect(parse(text, [...Array(600).keys()])).toEqual(expected);
  fc.assert(fc.property(fc.array(fc.nat()), (cuts) => void expect(parse(text, cuts)).toEqual(expected)));
});

// In the last row, trimEnd takes away the blank line that closes the frame, so the refusal comes
// from finish.
test.each([
  [frame(null), '回复事件格式异常'],
  ['data: {\n\n', '回复事件格式异常'],
  [frame([]), '回复事件信息不完整'],
  [frame(event(0)), '回复事件信息不完整'],
  [frame(event(1.5)), '回复事件信息不完整'],
  [frame(event(1, { event: 'other' })), '回复事件信息不完整'],
  [`event: done\n${frame(event(1))}`, '回复事件信息不完整'],
  [frame(event(1)).trimEnd(), '回复流中断，正在恢复完整记录'],
])('refuses %j', (text, message) => expect(() => parse(text)).toThrow(message));
