import { createElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import { createServer } from 'vite';

/**
 * Puts the sign-in screen into the built start page, so that it is painted before the script has run. The script then
 * replaces it with the same screen, which can be used. What differs between systems and users is left out.
 * @returns {import('vite').Plugin}
 */
export const prerenderSignIn = () => {
  let root = '';
  let configFile = /** @type {string | undefined} */ (undefined);
  return {
    name: 'prerender-sign-in',
    apply: 'build',
    configResolved(config) {
      ({ root, configFile } = config);
    },
    async transformIndexHtml(html) {
      const server = await createServer({
        root,
        configFile,
        appType: 'custom',
        server: { middlewareMode: true, ws: false, watch: null },
        optimizeDeps: { noDiscovery: true },
      });
      try {
        Object.assign(globalThis, { orvanta: { apiBaseUrl: 'any', systemFrame: true } });
        const { AuthShell } = await server.ssrLoadModule('/shell/sign-in/AuthShell.tsx');
        const notice = { text: '', tone: 'neutral' };
        const screen = renderToStaticMarkup(createElement(AuthShell, { view: 'login', phone: '', notice }));
        // The page preloads the picture itself, and a known name would replace the placeholder a moment later.
        const markup = screen.slice(screen.indexOf('<main')).replace(/ placeholder="[^"]*"/g, '');
        return html.replace('<div id="root"></div>', () => `<div id="root"><div inert>${markup}</div></div>`);
      } finally {
        await server.close();
      }
    },
  };
};
