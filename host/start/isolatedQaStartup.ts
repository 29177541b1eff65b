import { isAbsolute, join } from 'node:path';
import type { LocalStep } from '../cloud/logLocalStep';
import type { Environment } from './startFlags';

/** A start that shares no folder, port or link scheme with other instances. */
export interface IsolatedQaStartup {
  userData: string;
}

interface Surroundings {
  packaged: boolean;
  environment: Environment;
  commandLine: readonly string[];
  applicationData: string;
}

/** A development build opts in with `ORVX_QA_ISOLATED=1`; `--user-data-dir=…` names a folder for this start alone. */
export function evaluateIsolatedQaStartup(start: Surroundings): IsolatedQaStartup | null {
  if (start.packaged || start.environment.ORVX_QA_ISOLATED !== '1') return null;
  const option = '--user-data-dir=';
  const named = start.commandLine.find((argument) => argument.startsWith(option))?.slice(option.length);
  if (named !== undefined && !isAbsolute(named)) {
    throw new Error(`${option} needs the whole path of a folder, not "${named}".`);
  }
  return { userData: named ?? join(start.applicationData, 'Orvanta-qa') };
}

interface Integrations {
  /** The loopback address that browser extensions talk to. */
  startBridge?(): Promise<void>;
  /** Asks the system to open our links with this program. */
  registerProtocol(): void;
}

/**
 * Only an ordinary start takes the resources that exist once per computer. The client works without them, so a failure
 * is only logged.
 */
export async function runOptionalHostIntegrations(
  isolated: IsolatedQaStartup | null,
  isolatedCanvasPreview: boolean,
  integrations: Integrations,
  log: (step: LocalStep) => void,
): Promise<void> {
  if (isolated || isolatedCanvasPreview) return;
  for (const [name, start] of Object.entries(integrations)) {
    try {
      await start();
    } catch (error) {
      log({
        path: 'host-start',
        ok: false,
        status: 0,
        statusText: name,
        response: error instanceof Error ? error.message : String(error),
      });
    }
  }
}
