import { later, type ScreenRows } from './screen';

export const agentAccessScreens: ScreenRows = {
  agent_access: later, // agents/AgentAccessPage
};
