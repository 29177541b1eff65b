/*
 * Defines the record of one conversation and makes new, empty ones. Messages, assets and image
 * runs are held inside the record, while the selection is held as asset ids that are matched with
 * the assets on reading.
 */
import { isoNow } from '../../base/isoNow';
import { randomUuid } from '../../base/requestIds';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import type { MessageReason } from '../../ui/Tone';
import type { AgentAssetRef } from './agentAssets';

export interface AgentSettings {
  model: string;
  resolution: string;
  ratio: string;
}

export interface AgentMessage {
  id: string;
  role: 'user' | 'assistant' | 'tool';
  content: string;
  createdAt: string;
  assetIds?: string[];
  /** Tool messages only. */
  runId?: string;
}

/**
 * Carries its own model, resolution and ratio, so a run can be described without the
 * conversation's settings.
 */
export interface AgentImageAction extends AgentSettings {
  kind: 'generate_image';
  prompt: string;
  asset_ids: string[];
  count: number;
}

/** One image request that the page makes for a reply in the local-conversation mode. */
export interface AgentImageRun {
  id: string;
  conversationId: string;
  action: AgentImageAction;
  createdAt: string;
  state: 'preparing' | 'running' | 'saving' | 'completed' | 'failed' | 'needs_recovery';
  /**
   * One task per picture. The first one also holds the stored request and identifies the run's
   * request to the service.
   */
  tasks: GenerationTask[];
  outputDir: string;
  error?: string;
  /** Of the error. */
  reason?: MessageReason;
}

export interface AgentConversation {
  id: string;
  title: string;
  createdAt: string;
  updatedAt: string;
  settings: AgentSettings;
  instructions: string;
  canvasId?: string;
  messages: AgentMessage[];
  assets: AgentAssetRef[];
  runs: AgentImageRun[];
  selectedAssetIds: string[];
}

/**
 * Partial covers the three fields but not their insides: settings, when given, must be complete.
 */
export type ContextChanges = Partial<
  Pick<AgentConversation, 'settings' | 'instructions' | 'selectedAssetIds'>
>;

export const defaultAgentSettings: Readonly<AgentSettings> = {
  model: 'image_nanoBanana2',
  resolution: '1K',
  ratio: '3:4',
};

/**
 * The settings are copied, so a change to the new record's settings cannot reach the shared
 * default.
 */
export function newConversation(settings: AgentSettings = defaultAgentSettings): AgentConversation {
  const now = isoNow();
  return {
    id: randomUuid(),
    title: '新的创作',
    createdAt: now,
    updatedAt: now,
    settings: { ...settings },
    instructions: '',
    messages: [],
    assets: [],
    runs: [],
    selectedAssetIds: [],
  };
}

/**
 * Follows the order of the assets, not of the selection, and skips ids without an asset: assets a,
 * b with the selection b, x, a give a, b.
 */
export const selectedAssets = ({ assets, selectedAssetIds }: AgentConversation): AgentAssetRef[] =>
  assets.filter(({ id }) => selectedAssetIds.includes(id));
