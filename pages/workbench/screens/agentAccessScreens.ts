import { type ScreenRows, screen } from './screen';

export const agentAccessScreens: ScreenRows = {
  agent_access: screen(async () => (await import('../../agents/access/AgentAccessPage')).AgentAccessPage),
};
