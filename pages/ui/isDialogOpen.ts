export const DIALOGS = '[role=dialog], [role=alertdialog]';

/** Those of hidden pages don't count. */
export const isDialogOpen = (): boolean =>
  [...document.querySelectorAll(DIALOGS)].some((dialog) => dialog.checkVisibility());
