import type { BusinessMode } from '../../contracts/values/businessMode';
import type { CanvasAgentHandoff } from '../../contracts/values/CanvasAgentHandoff';
import type { PageKey } from '../../contracts/values/pages';
import type { Wallet } from '../../contracts/values/points';
import type { AccountSession } from '../api/AccountSession';
import type { ApiClient } from '../api/ApiClient';
import type { SmartScriptApplication, VideoToolsOpenRequest } from './RootStore';

/** What the workbench gives every page. A page declares the few fields that it takes. */
export interface ScreenProps {
  page: PageKey;
  title: string;
  businessMode: BusinessMode;
  apiClient: ApiClient;
  session: AccountSession;
  /** False while another page is shown. The page stays mounted and its work continues. */
  active: boolean;
  /** Changes whenever support may have answered a ticket. */
  ticketAnswers: number;
  onNavigate: (page: string, businessMode?: BusinessMode) => void;
  /** Points may have been spent: the balance is read again. */
  onTaskSettled: () => void;
  onShowAllFeatures: () => void;
  onReturnFromGuide: () => void;
  rechargeWallet: Wallet;
  onRechargeWalletChange: (wallet: Wallet) => void;
  onOpenRechargeWallet: (wallet: Wallet) => void;
  manualChapter: number;
  onManualChapterChange: (chapter: number) => void;
  onShowPointRules: () => void;
  /** Opens the agent page with pictures of a canvas. Throws when they cannot be handed over. */
  onOpenAgent: (handoff: CanvasAgentHandoff) => void;
  /** Opens the video tools of the same market with this request. */
  onOpenVideoTools: (request: Readonly<Record<string, unknown>>) => void;
  videoToolsRequest: VideoToolsOpenRequest | undefined;
  /** From the director to the video studio of the same market. */
  onApplySmartScript: (script: Omit<SmartScriptApplication, 'id'>) => void;
  smartScriptApplication: SmartScriptApplication | undefined;
  onSmartScriptApplied: (id: number) => void;
}
