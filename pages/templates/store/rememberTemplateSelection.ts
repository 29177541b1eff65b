import { scopedStorageKey } from '../../base/accountScope';
import { isoNow } from '../../base/isoNow';
import { writeIfRoom } from '../../base/writeIfRoom';
import type { SavedTemplate } from './SavedTemplate';
import { pageForTemplate } from './templatePages';

/** Records the template that was read last, and returns the confirmation. */
export function rememberTemplateSelection(template: SavedTemplate): string {
  const { id, clientTemplateId, name, businessMode, group } = template;
  const selection = {
    id,
    clientTemplateId,
    name,
    businessMode,
    group,
    page: pageForTemplate(template),
    savedAt: isoNow(),
  };
  writeIfRoom(scopedStorageKey('orvx.template.last.selection'), JSON.stringify(selection));
  return `已读取：${name}`;
}
