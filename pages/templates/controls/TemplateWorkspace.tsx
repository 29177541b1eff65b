import { createContext, type ReactNode, use, useState } from 'react';

const WorkspaceContext = createContext<Element | null>(null);

/**
 * Bounds the fields that the template controls inside it read and fill. The document also holds the hidden pages,
 * whose fields must neither be saved nor overwritten.
 */
export function TemplateWorkspace({ children }: { children: ReactNode }) {
  const [element, setElement] = useState<Element | null>(null);
  return (
    <div ref={setElement} style={{ display: 'contents' }}>
      <WorkspaceContext value={element}>{children}</WorkspaceContext>
    </div>
  );
}

/** Null outside a `TemplateWorkspace`: there are no fields then. */
export const useTemplateWorkspace = (): Element | null => use(WorkspaceContext);
