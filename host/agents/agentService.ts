import type { Cloud } from '../cloud/openCloud';
import { timeLimit } from '../cloud/timeLimit';
import type { RunnerLogin } from './ExternalLocalRun';

export type AgentCloud = Pick<Cloud, 'cloudApiBaseUrl' | 'fetch'>;

type Reply = Awaited<ReturnType<Cloud['fetch']>>;

/** The login is sent over plain https only. */
export function agentServiceOrigin({ cloudApiBaseUrl }: Pick<Cloud, 'cloudApiBaseUrl'>): string {
  const url = URL.canParse(cloudApiBaseUrl) ? new URL(cloudApiBaseUrl) : null;
  if (url?.protocol !== 'https:' || url.username || url.password || url.search || url.hash)
    throw new Error('INVALID_AGENT_SERVICE');
  return url.origin;
}

/** POST with a body, GET without. The time limit also covers reading the reply. */
export function sendAgentRequest(
  cloud: AgentCloud,
  login: RunnerLogin,
  path: string,
  body?: object,
): Promise<Reply> {
  login.assertCurrent();
  return cloud.fetch(`${agentServiceOrigin(cloud)}/client/agent-access${path}`, {
    ...(body && { method: 'POST', body: JSON.stringify(body) }),
    headers: { authorization: `Bearer ${login.accessToken}`, 'content-type': 'application/json' },
    redirect: 'error',
    signal: timeLimit(30_000),
  });
}

export async function readAgentReply(
  reply: Reply,
  maxBytes: number,
  prefix: 'AGENT' | 'UPLOAD',
): Promise<string> {
  if (!reply.body) throw new Error(`${prefix}_RESPONSE_EMPTY`);
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of reply.body) {
    size += chunk.length;
    if (size > maxBytes) throw new Error(`${prefix}_RESPONSE_TOO_LARGE`);
    chunks.push(chunk);
  }
  return Buffer.concat(chunks).toString('utf8');
}
