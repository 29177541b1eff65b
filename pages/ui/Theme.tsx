import { createContext, type ReactNode, useContext } from 'react';

type ThemeName = 'light' | 'dark';

const ThemeContext = createContext<ThemeName>('light');

/**
 * Sets the light or dark theme of its content. Menus and dialogs render in portals, so they read it from the context.
 */
export function Theme({
  name,
  className,
  children,
}: {
  name: ThemeName;
  className?: string;
  children: ReactNode;
}) {
  return (
    <ThemeContext.Provider value={name}>
      <div data-theme={name} className={className}>
        {children}
      </div>
    </ThemeContext.Provider>
  );
}

export function useTheme(): ThemeName {
  return useContext(ThemeContext);
}
