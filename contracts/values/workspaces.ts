/**
 * What a page is called on the screen, such as "白底图". Tasks and templates store it as their `workspace`, while
 * requests carry the service's key under that name. The compiler takes neither for the other.
 */
export type WorkspaceLabel = string & { readonly isShown: true };

/** The service's key of a kind of work, such as "white_bg". Any text but a label. */
export type WorkspaceKey = string & { readonly isShown?: never };

export const workspaceLabel = (shown: string): WorkspaceLabel => shown as WorkspaceLabel;
