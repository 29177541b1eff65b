import { later, type ScreenRows } from './screen';

export const agentScreens: ScreenRows = {
  ai_agent_workflow: later, // agents/AgentWorkspace
};
