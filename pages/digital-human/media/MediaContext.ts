import { createContext } from 'react';

/** What players and media buttons need from their page. */
export const MediaContext = createContext({ accessToken: '', onFailure: () => {} });
