import { createContext, use } from 'react';

/** The workbench provides false to a page that stays mounted behind another one. */
export const ShownContext = createContext(true);

export const useShown = (): boolean => use(ShownContext);
