import { type ScreenRows, screen } from './screen';

export const agentScreens: ScreenRows = {
  ai_agent_workflow: screen(async () => (await import('../../agents/AgentWorkspace')).AgentWorkspace),
};
