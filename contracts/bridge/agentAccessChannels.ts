/*
 * Declares four calls nested under `externalAgent`, so pages reach them through that member;
 * directories cross as an id and a name, and revoking takes the id.
 */
import { channel } from './channel';

export const agentAccessChannels = {
  externalAgent: {
    start: channel<(deviceId: string) => { ok: true }>('external-agent-start'),
    directories: channel<() => { id: string; name: string }[]>('external-agent-directories'),
    selectDirectory: channel<() => { id: string; name: string } | null>('external-agent-directory-select'),
    revokeDirectory: channel<(id: string) => { ok: true }>('external-agent-directory-revoke'),
  },
};
