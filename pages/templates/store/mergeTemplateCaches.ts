import { isSameJson } from '../../../contracts/values/records';
import {
  isNewerTemplate,
  keepTemplatePayload,
  normalizeTemplateRecords,
  type SavedTemplate,
  supersedes,
} from './SavedTemplate';
import {
  editableTemplateCombinedPrompt,
  editableTemplateNotes,
  mergeEditableTemplateNotes,
  templatePayloadHasContent,
} from './templatePayload';

/** The texts that can be edited: the name, the combined prompt and the notes. */
export const templateTexts = ({ name, payload }: SavedTemplate): string[] => [
  name,
  editableTemplateCombinedPrompt(payload),
  ...editableTemplateNotes(payload),
];

export const withTemplateTexts = (
  template: SavedTemplate,
  [name = '', combinedPrompt, ...notes]: readonly string[],
): SavedTemplate => ({
  ...template,
  name,
  payload: mergeEditableTemplateNotes(template.payload, notes, combinedPrompt),
});

/** Writes texts into a template, and keeps what they replace until the service has them. */
export function editTemplateTexts(template: SavedTemplate, texts: readonly string[]): SavedTemplate {
  const unsent = templateTexts(template).map((text, index) => {
    const known = template.unsent?.[index] ?? [];
    return text === texts[index] || known.includes(text) ? known : [...known, text];
  });
  return { ...withTemplateTexts(template, texts), unsent };
}

/**
 * The service's present copy with the texts on top that it lacks. Of two changes of the same text, the later one stays.
 * The result is newer than the service's copy if there is something to send.
 */
export function rebaseTemplate(mine: SavedTemplate, theirs: SavedTemplate): SavedTemplate {
  const isLater = supersedes(mine, theirs);
  if (!mine.unsent && !isLater) return keepTemplatePayload(theirs, mine);
  const updatedAt = isNewerTemplate(mine, theirs)
    ? mine.updatedAt
    : new Date(Date.parse(theirs.updatedAt) + 1 || 0).toISOString();
  // The service withholds the texts of some protected templates.
  if (!templatePayloadHasContent(theirs.payload))
    return { ...mine, id: theirs.id, revision: theirs.revision, updatedAt };

  const [here, there] = [templateTexts(mine), templateTexts(theirs)];
  const texts = there.map((text, index) => {
    const replaced = mine.unsent?.[index] ?? [];
    // Earlier versions didn't keep what they replaced: then all texts of the later copy stay.
    const isMine = !mine.unsent || (replaced.length > 0 && isLater) || replaced.includes(text);
    return isMine ? (here[index] ?? '') : text;
  });
  return isSameJson(texts, there) ? theirs : { ...editTemplateTexts(theirs, texts), updatedAt };
}

/**
 * The union of two lists. A copy that the service has changed since is brought up to date; else the newer one wins, and
 * the local one wins a tie.
 */
export function mergeTemplateCaches(
  local: readonly SavedTemplate[],
  other: readonly SavedTemplate[],
): SavedTemplate[] {
  const byClientId = new Map<string, SavedTemplate>();
  for (const template of [...other, ...local]) {
    if (template.deletedAt) continue;
    const earlier = byClientId.get(template.clientTemplateId);
    byClientId.set(template.clientTemplateId, earlier ? mergeCopies(template, earlier) : template);
  }
  return normalizeTemplateRecords([...byClientId.values()]);
}

function mergeCopies(later: SavedTemplate, earlier: SavedTemplate): SavedTemplate {
  const ahead = (later.revision ?? -1) - (earlier.revision ?? -1);
  if (ahead < 0) return rebaseTemplate(later, earlier);
  if (ahead > 0) return rebaseTemplate(earlier, later);
  return supersedes(later, earlier)
    ? keepTemplatePayload(later, earlier)
    : keepTemplatePayload(earlier, later);
}
