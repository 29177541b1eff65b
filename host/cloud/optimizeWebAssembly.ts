import { setFlagsFromString } from 'node:v8';

/**
 * Whether WebAssembly that is compiled from now on is optimised once it has run for a while. The HTTP client's parser
 * is fast enough without, and optimising it costs more time and memory than all the rest of the host's start.
 */
export function optimizeWebAssembly(isWanted: boolean): void {
  for (const flag of ['wasm-dynamic-tiering', 'wasm-tier-up'])
    setFlagsFromString(`--${isWanted ? '' : 'no-'}${flag}`);
}
