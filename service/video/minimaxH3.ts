/*
 * Checks a MiniMax H3 body against the published capability and turns it into a video order.
 * checkH3Body gathers a message for each breach, and an empty list means that the body passed.
 * h3Order converts the same fields without checking them, so the check has to come first.
 */
import { readCapabilities } from '../capabilities/readCapabilities';
import type { SignedInCall } from '../http/Call';
import { fields, text } from '../http/read';
import { videoOrder } from './videoOrder';

export const H3_MODEL = 'video_minimax_h3';

/**
 * A role missing from its list's entry has a limit of 0, so a single reference with it is refused.
 */
const MOST_OF_ROLE: Record<string, Record<string, number>> = {
  image_refs: { first_frame: 1, last_frame: 1, reference_image: 9 },
  video_refs: { reference_video: 3 },
  audio_refs: { reference_audio: 3 },
};

/** What a MiniMax H3 body of generation-v2 breaks in the published capability. */
export function checkH3Body(body: Record<string, unknown>): string[] {
  const options = fields(
    fields(readCapabilities().models.find(({ model }) => model === H3_MODEL)).enum_options,
  );
  // An option may be published as one value or as a list. The comparison is strict: the string "5"
  // does not match the number 5.
  const errors = Object.entries(options)
    .filter(([name, allowed]) => ![allowed].flat().includes(body[name]))
    .map(([name]) => `${name} is not offered`);
  if (!text(body.prompt)) errors.push('no prompt');
  if (body.workspace !== 'video' || body.output_count !== 1) errors.push('not one video');

  // Collects over all three lists whether roles are frames. A first_frame beside a reference_audio
  // puts both true and false in the set, which counts as mixing.
  const isFrame = new Set<boolean>();
  for (const [list, most] of Object.entries(MOST_OF_ROLE)) {
    const roles = [body[list] ?? []].flat().map((reference) => text(fields(reference).role));
    for (const role of new Set(roles)) {
      isFrame.add(role.endsWith('_frame'));
      if (roles.filter((each) => each === role).length > (most[role] ?? 0))
        errors.push(`too many ${role} in ${list}`);
    }
  }
  return isFrame.size > 1 ? [...errors, 'frames mixed with references'] : errors;
}

export const h3Order = ({ state, body }: SignedInCall) =>
  videoOrder(state, H3_MODEL, {
    prompt: text(body.prompt),
    ratio: text(body.ratio),
    seconds: Number(body.duration),
  });
