/*
 * Offers a context menu of edit commands on editable elements and sends the chosen one to the
 * shell over the line. The page setup supplies the labels, and without them no listener is added.
 */
import type { EditCommand, PageSetup } from '../calls/messages';
import type { Line } from './openHostChannel';
import type { PageMenu } from './PageMenu';

const typedInto =
  'textarea, input:not([type=button], [type=checkbox], [type=color], [type=file], [type=radio], [type=range], [type=submit])';

function isEditable(target: EventTarget | undefined): boolean {
  return target instanceof HTMLElement && (target.isContentEditable || target.matches(typedInto));
}

/** The menu that users expect in a text field. */
export function editMenu({ editLabels }: PageSetup, menu: PageMenu, line: Line): void {
  if (!editLabels) return;
  addEventListener('contextmenu', (event) => {
    // The composed path starts at the element inside an open shadow root, where `event.target`
    // would give only its host.
    if (event.defaultPrevented || !isEditable(event.composedPath()[0])) return;
    const commands = Object.keys(editLabels) as EditCommand[];
    const items = commands.map((command) => ({ label: editLabels[command], enabled: true }));
    menu.show(items, (index) => {
      const command = commands[index];
      if (command) line.tell({ kind: 'edit', command });
    });
  });
}
