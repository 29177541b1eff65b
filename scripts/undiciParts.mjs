import { minifySync } from 'vite';

/** Any other import from the package fails the build. */
const parts = `
import api from './lib/api/index.js';
import connect from './lib/core/connect.js';
import { parseURL } from './lib/core/util.js';
import Agent from './lib/dispatcher/agent.js';
import Dispatcher from './lib/dispatcher/dispatcher.js';
import EnvHttpProxyAgent from './lib/dispatcher/env-http-proxy-agent.js';
import web from './lib/web/fetch/index.js';

// Gives every dispatcher its own \`request\`, as the package's entry does.
Object.assign(Dispatcher.prototype, api);

export { Agent, EnvHttpProxyAgent, connect as buildConnector };
export const { fetch } = web;
export const request = (address, options) => {
  const { origin, pathname, search } = parseURL(address);
  return options.dispatcher.request({ method: 'GET', ...options, origin, path: pathname + search });
};
`;

/**
 * Bundles only what the host uses of `undici`. The package's entry also loads caches, web sockets and test
 * doubles, which took a third of the host's start and 5 MB of memory.
 * @returns {import('vite').Plugin}
 */
export const undiciParts = () => ({
  name: 'undici-parts',
  load: (id) => (/node_modules\/undici\/index\.js$/.test(id) ? { code: parts, moduleType: 'js' } : null),
  // Its source stays in memory.
  generateBundle(_, bundle) {
    for (const file of Object.values(bundle)) {
      if (file.type === 'chunk' && file.name === 'undici')
        file.code = minifySync(file.fileName, file.code).code;
    }
  },
});
