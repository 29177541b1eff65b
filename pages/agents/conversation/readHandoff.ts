import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { CanvasAgentHandoff } from '../../../contracts/values/CanvasAgentHandoff';
import { surroundings } from '../../base/surroundings';

/** The hand-off that waits under the key, if any. An unusable one is refused with the message and left in place. */
export function readHandoff(key: string, refusal: string): CanvasAgentHandoff | null {
  const text = surroundings.windowStorage.getItem(key);
  if (!text) return null;
  try {
    const handoff = JSON.parse(text);
    if (Array.isArray(handoff.assets)) return handoff;
  } catch {
    // Refused below.
  }
  throw new UserRefusal(refusal);
}
