import type { PageSetup } from '../calls/messages';
import type { Line } from './openHostChannel';

const viewer = 'noopener,popup,width=1080,height=800';

/** Web addresses open in the user's browser; results that only this program can serve open in a window. */
export function openWindows({ origin, filesPath }: PageSetup, line: Line): void {
  const open = globalThis.open;

  const show = (address: string) => {
    const { href, protocol, origin: owner } = new URL(address, document.baseURI);
    if (owner === origin) open(href, '_blank', viewer);
    else if (/^https?:$/.test(protocol)) line.tell({ kind: 'open', address: href });
    else if (protocol !== 'javascript:') open(`${filesPath}${encodeURIComponent(href)}`, '_blank', viewer);
  };

  globalThis.open = (address) => {
    if (address) show(String(address));
    return null;
  };

  const follow = (event: MouseEvent) => {
    const link = event.composedPath().find((element) => element instanceof HTMLAnchorElement);
    if (event.defaultPrevented || !link?.href || link.hasAttribute('download')) return;
    const leaves = /^https?:$/.test(link.protocol) && link.origin !== origin;
    // A modified or middle click would open the whole program in a second tab.
    const wantsTab = event.ctrlKey || event.metaKey || event.shiftKey || event.button === 1;
    const isApart = leaves || link.target === '_blank';
    if (isApart || wantsTab) event.preventDefault();
    if (isApart) show(link.href);
  };
  addEventListener('click', follow);
  addEventListener('auxclick', follow);
}
