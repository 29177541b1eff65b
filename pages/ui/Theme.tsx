import { createContext, type ReactNode, useContext } from 'react';

type ThemeName = 'light' | 'dark';

const ThemeContext = createContext<ThemeName>('light');

/**
 * Gives everything inside it a light or a dark look. Menus and dialogs are drawn outside their parent, so they
 * take the theme from here and not from the surrounding element.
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
