const SERVER_NAMES: ReadonlyMap<unknown, string> = new Map([
  ['product', 'product_main'],
  ['white', 'white_bg'],
  ['buyer_show', 'poster'],
]);

/** What the service calls a page's workspace. */
export const serverWorkspace = (workspace: unknown): string =>
  SERVER_NAMES.get(workspace) ?? (typeof workspace === 'string' ? workspace : '');
