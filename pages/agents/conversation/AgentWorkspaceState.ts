import type { CanvasAgentHandoff } from '../../../contracts/values/CanvasAgentHandoff';
import { ordinaryImageModelOptions } from '../../../contracts/values/imageModels';
import type { ReadableStore } from '../../base/useSelector';
import { type Message, noMessage } from '../../ui/Tone';
import type { AgentConversation, ContextChanges } from './AgentConversation';
import type { AgentTurnState } from './reduceTurnEvent';

export interface AgentView {
  conversations: AgentConversation[];
  /** Empty while none is open: until the list is read, or a new one has been created. */
  activeId: string;
  /** Ready to be shown; empty when clear. */
  error: Message;
  /** The conversation that a file is being added to; empty when none is. */
  uploading: string;
  planning: boolean;
  availableModels: string[];
  ready: boolean;
  turns: Record<string, AgentTurnState>;
  balance?: string;
  /** What became of each step's files, by the step's call id. */
  saves: Record<string, Message>;
  /** The latest message whose turn was found in the service's list, without a reply to its request. */
  arrived?: { requestId: string; conversationId: string; text: string };
}

/** What the screen reads and calls, whether conversations live on the service or on this computer. */
export interface AgentWorkspaceState extends ReadableStore<AgentView> {
  create(handoff?: CanvasAgentHandoff): Promise<boolean>;
  send(text: string): Promise<boolean>;
  /** False when it was not added to the conversation. */
  addFile(file: File, conversationId: string): Promise<boolean>;
  patch(changes: ContextChanges): void;
  setActiveId(id: string): void;
  stop?(turnId: string): Promise<void>;
}

export const emptyAgentView: AgentView = {
  conversations: [],
  activeId: '',
  error: noMessage,
  uploading: '',
  planning: false,
  availableModels: [],
  ready: false,
  turns: {},
  saves: {},
};

export const activeConversation = ({ conversations, activeId }: AgentView): AgentConversation | undefined =>
  conversations.find(({ id }) => id === activeId);

export const offeredModels = (models: unknown[]): string[] =>
  ordinaryImageModelOptions.map(({ value }) => value).filter((value) => models.includes(value));
