import { createStore, type StoreApi } from 'zustand/vanilla';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { accountScopeOf, currentAccountScope, isCurrentAccountScope } from '../../base/accountScope';
import { GenerationV2Workflow } from '../../tasks/generation-v2/GenerationV2Workflow';
import { type Message, noMessage } from '../../ui/Tone';
import { SET_PAGE } from '../records/setRecords';
import { type DesignerPhase, hasSucceeded } from './designerPhase';
import { initialDesignerState, type SetDesignerState } from './SetDesignerState';

export interface SetDesignerOptions {
  apiClient: ApiClient;
  session: AccountSession;
  businessMode: BusinessMode;
}

/**
 * The state and the services of one designer page, for one sign-in. Its flows are functions that take it, and
 * `startSetDesigner` runs its background work.
 */
export class SetDesigner {
  readonly api: ApiClient;
  readonly session: AccountSession;
  readonly businessMode: BusinessMode;
  readonly ownerKey: string;
  readonly scope = currentAccountScope();
  readonly store: StoreApi<SetDesignerState>;
  readonly poster: GenerationV2Workflow;
  readonly wholeSet: GenerationV2Workflow;
  /** When the last analysis for the shown kind of set arrived. */
  analysedAt = 0;
  /** Whether the user has only waited since the last one was asked for. */
  isAwaited = () => false;
  /** The form as it was before an analysis came unawaited. Null once the user has edited it, and so has seen the prompts. */
  unfilled: SetDesignerState | null = null;
  private epoch = 0;
  private pollToken = 0;

  constructor({ apiClient, session, businessMode }: SetDesignerOptions) {
    this.api = apiClient;
    this.session = session;
    this.businessMode = businessMode;
    this.ownerKey = String(session.actor_user_id);
    this.store = createStore(() => initialDesignerState(this.ownerKey, businessMode));
    const page = { draftRevisionRef: { current: 0 } };
    const runner = (name: 'poster' | 'wholeSet', workspace: string) => {
      const pendingWorkflow = { page: SET_PAGE, workspace } as const;
      const workflow = new GenerationV2Workflow({
        apiClient,
        businessMode,
        pendingWorkflow,
        page: () => page,
      });
      workflow.subscribe((state) => this.set({ [name]: state }));
      return workflow;
    };
    this.poster = runner('poster', 'poster');
    this.wholeSet = runner('wholeSet', 'multi_image');
  }

  get state(): SetDesignerState {
    return this.store.getState();
  }

  get isSignedIn(): boolean {
    return isCurrentAccountScope(this.scope) && accountScopeOf(this.session) === this.scope.accountScope;
  }

  /** A reason belongs to its status line. */
  set(changes: Partial<SetDesignerState>): void {
    this.store.setState('statusLine' in changes ? { statusReason: undefined, ...changes } : changes);
  }

  /** Changes the form. Nothing that was priced for the old form is sent afterwards, nor does its refusal still hold. */
  edit(changes: Partial<SetDesignerState>): void {
    this.unfilled = null;
    this.poster.invalidateQuote();
    this.wholeSet.invalidateQuote();
    this.set({ quoteFailure: noMessage, ...changes });
  }

  say(said: string | Message, phase?: DesignerPhase): void {
    const { text, reason }: Partial<Message> = typeof said === 'string' ? { text: said } : said;
    const { phase: last } = this.state;
    // The last order's "成功" would be read as the answer to this press.
    const shown = phase ?? (hasSucceeded(last) ? 'idle' : last);
    this.set({ statusLine: text, statusReason: reason, phase: shown });
  }

  releaseGuard(id: string): void {
    if (this.state.submissionGuard === id) this.set({ submissionGuard: '' });
  }

  /** Call when an operation starts. The result turns false when the page closes or the account changes. */
  beginOperation(): () => boolean {
    const { epoch } = this;
    return () => this.isSignedIn && epoch === this.epoch;
  }

  /** Like `beginOperation`, and also ended by the next poll or by `endPoll`. */
  beginPoll(): () => boolean {
    const isCurrent = this.beginOperation();
    this.endPoll();
    const token = this.pollToken;
    return () => isCurrent() && token === this.pollToken;
  }

  endPoll(): void {
    this.pollToken += 1;
  }

  endOperations(): void {
    this.epoch += 1;
  }
}
