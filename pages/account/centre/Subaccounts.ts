import { createStore } from 'zustand/vanilla';
import { apiErrorStatus } from '../../../contracts/errors/ApiRequestError';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import { isUnknownSubmitOutcome } from '../../../contracts/errors/unknownOutcome';
import type { ApiClient } from '../../api/ApiClient';
import { withMinimumDuration } from '../../base/withMinimumDuration';
import { type Message, noMessage } from '../../ui/Tone';
import { parsePointLimit } from './parsePointLimit';
import { subaccountPermissionOptions } from './permissionSummary';
import { type Subaccount, subaccountsFromResponse } from './subaccountsFromResponse';

const EMPTY_DRAFT = {
  name: '',
  username: '',
  phone: '',
  password: '',
  dailyLimit: '',
  singleTaskLimit: '',
  totalLimit: '',
  permissions: subaccountPermissionOptions.map(({ value }) => value),
};

export type SubaccountDraft = typeof EMPTY_DRAFT;

/** Where a message is shown: above the table, or in the form whose action caused it. */
export type MessagePlace = 'list' | 'create' | 'delete' | `edit ${string}`;

interface SubaccountsState {
  readonly rows: readonly Subaccount[];
  readonly refreshing: boolean;
  readonly loadError: Message;
  /** Whether the form for a new one is open. */
  readonly creating: boolean;
  readonly draft: SubaccountDraft;
  /** The key of the row whose edit form is open. */
  readonly editing: string;
  readonly pendingDelete: Subaccount | null;
  readonly running: MessagePlace | null;
  readonly message: Message & { readonly place: MessagePlace };
}

const NO_MESSAGE = { ...noMessage, place: 'list' } as const;

/** The sub-accounts of a main account, and the changes to them. */
export class Subaccounts {
  private readonly store = createStore<SubaccountsState>(() => ({
    rows: [],
    refreshing: false,
    loadError: noMessage,
    creating: false,
    draft: EMPTY_DRAFT,
    editing: '',
    pendingDelete: null,
    running: null,
    message: NO_MESSAGE,
  }));
  private readonly client: ApiClient;
  private loads = 0;
  private isLoaded = false;
  /** The last creation whose reply was lost. Its name was free before. */
  private unanswered = '';

  constructor(client: ApiClient) {
    this.client = client;
  }

  subscribe = this.store.subscribe;
  getState = this.store.getState;

  refresh = (): Promise<boolean> => {
    this.store.setState({ message: NO_MESSAGE });
    return this.load();
  };

  /** False when the service didn't answer; its refusal of a sub-account is an answer. */
  load = async (): Promise<boolean> => {
    const load = ++this.loads;
    this.store.setState({ refreshing: true });
    let isAnswered = true;
    const outcome = await this.client.listSubaccounts().then(
      (reply) => {
        this.isLoaded = true;
        return { rows: subaccountsFromResponse(reply), loadError: noMessage };
      },
      (error) => {
        isAnswered = apiErrorStatus(error) === 403;
        return { loadError: failureMessage(error) };
      },
    );
    // Only the latest load counts: an older reply may predate a change.
    if (load === this.loads) this.store.setState({ ...outcome, refreshing: false });
    return isAnswered;
  };

  changeDraft = (changes: Partial<SubaccountDraft>): void =>
    this.store.setState(({ draft }) => ({ draft: { ...draft, ...changes }, message: NO_MESSAGE }));

  showForm = (creating: boolean): void => this.store.setState({ creating, message: NO_MESSAGE });

  toggleEditing = (key: string): void =>
    this.store.setState(({ editing }) => ({ editing: editing === key ? '' : key, message: NO_MESSAGE }));

  askToDelete = (pendingDelete: Subaccount | null): void =>
    this.store.setState({ pendingDelete, message: NO_MESSAGE });

  create = (): Promise<void> =>
    this.change('create', '子账号未创建', async () => {
      const { draft } = this.getState();
      if (!draft.username.trim() || !draft.password) throw new UserRefusal('请填写登录账号和初始密码');
      const account = {
        username: draft.username.trim(),
        phone: draft.phone.trim(),
        name: draft.name.trim(),
        password: draft.password,
        permissions: EMPTY_DRAFT.permissions.filter((key) => draft.permissions.includes(key)),
        daily_point_limit: parsePointLimit(draft.dailyLimit, '单日上限'),
        single_task_point_limit: parsePointLimit(draft.singleTaskLimit, '单次上限'),
        total_point_limit: parsePointLimit(draft.totalLimit, '总额度'),
      };
      const isFree = this.isLoaded && !this.isListed(account.username);
      // Otherwise, the second click of a double click would submit the emptied form and show an error.
      await withMinimumDuration(this.client.createSubaccount(account)).catch((error) =>
        this.findCreated(account, isFree, error),
      );
      const place = this.getState().creating ? 'create' : 'list';
      const message = { text: '子账号已创建', tone: 'success', place } as const;
      if (this.getState().draft === draft) return { draft: EMPTY_DRAFT, message };
      // What was typed while it was sent stays, and may be about the next one.
      return { message: { ...message, text: `子账号 ${account.username} 已创建；之后填写的内容还没有提交` } };
    });

  private isListed(username: string): boolean {
    return this.getState().rows.some(({ login }) => login === username);
  }

  /** Throws the failure of a creation unless the sub-account, whose name was free before, was created all the same. */
  private async findCreated(account: { username: string }, isFree: boolean, error: unknown): Promise<void> {
    const request = JSON.stringify(account);
    if (isFree && isUnknownSubmitOutcome(error, true)) this.unanswered = request;
    // Also when a repeated request is refused, because the first one has taken the name.
    if (this.unanswered !== request) throw error;
    await this.load();
    if (!this.isListed(account.username)) throw error;
    this.unanswered = '';
  }

  saveTotalLimit = ({ id, key, name }: Subaccount, limit: string): Promise<void> =>
    this.change(`edit ${key}`, `${name} 的总额度未更新`, async () => {
      await this.client.updateSubaccount(id, { total_point_limit: parsePointLimit(limit, '总额度') });
      return {
        // The user may have gone on to another row.
        ...(this.getState().editing === key && { editing: '' }),
        message: { text: '子账号总额度已更新', tone: 'success', place: 'list' },
      };
    });

  delete = ({ id }: Subaccount): Promise<void> =>
    this.change('delete', '', async () => {
      await this.client.deleteSubaccount(id);
      return { pendingDelete: null, message: { text: '子账号已删除或停用', tone: 'success', place: 'list' } };
    });

  /** `failed` says what went wrong to a user who has closed the form by then. A deletion's dialog stays open. */
  private async change(
    place: MessagePlace,
    failed: string,
    send: () => Promise<Partial<SubaccountsState>>,
  ): Promise<void> {
    this.store.setState({ running: place, message: NO_MESSAGE });
    try {
      this.store.setState({ ...(await send()), running: null });
      await this.load();
    } catch (error) {
      const { creating, editing } = this.getState();
      const isOpen = place === 'create' ? creating : place === 'delete' || place === `edit ${editing}`;
      const message = failureMessage(error);
      this.store.setState({
        running: null,
        message: isOpen
          ? { ...message, place }
          : { ...message, text: `${failed}：${message.text}`, place: 'list' },
      });
      // It may have arrived all the same, and the user would make a second account under another name.
      if (!(error instanceof UserRefusal)) await this.load();
    }
  }
}
