import { isAfterPress } from '../../base/pressSeries';
import { surroundings } from '../../base/surroundings';
import type { Message } from '../../ui/Tone';
import { usePaidPress } from '../layout/usePaidPress';

const JUST_WRITTEN: Message = { text: '文案刚刚写好；要再次生成，请停 3 秒再点', tone: 'warning' };

/**
 * A press of a button that buys a text. Clicks that go on when the text arrives don't buy another one. `writtenAt` keeps
 * when the last one has arrived.
 */
export function usePaidText(say: (message: Message) => void, writtenAt: { current: number }) {
  const [isBusy, press] = usePaidPress();
  const write = (request: () => Promise<void>): void => {
    if (isAfterPress(writtenAt.current)) say(JUST_WRITTEN);
    else void press(request);
  };
  const noteText = () => {
    writtenAt.current = surroundings.now();
  };
  return { isBusy, write, noteText };
}
