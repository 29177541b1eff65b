import { createStore } from 'zustand/vanilla';
import type { BusinessMode } from '../../contracts/values/businessMode';
import type { CanvasAgentHandoff } from '../../contracts/values/CanvasAgentHandoff';
import { type PageKey, workspaceKey } from '../../contracts/values/pages';
import type { Wallet } from '../../contracts/values/points';
import { handoffStorageKey } from '../agents/conversationStorageKey';
import type { AccountSession } from '../api/AccountSession';
import type { ApiClient, createApiClient } from '../api/ApiClient';
import { openExternalLink } from '../api/openExternalLink';
import { claimOutputDirs } from '../api/outputFolders';
import { clearRememberedLogin } from '../api/rememberedLogin';
import { type AccountScope, beginAccountScope, isCurrentAccountScope } from '../base/accountScope';
import { surroundings } from '../base/surroundings';
import { setTemplateLibraryUnlocked } from '../templates/lock/templateLock';
import { type Message, noMessage } from '../ui/Tone';
import { bindPlatformAccountSession } from './bindPlatformAccountSession';
import {
  changeBusinessMode,
  firstNavigation,
  keep,
  type Navigation,
  navigate,
  type Place,
  returnFromGuide,
  show,
} from './navigation';
import { type ClientNotification, ticketReplyNotification } from './notifications';
import { SignedInAccount } from './SignedInAccount';

export type AuthView = 'login' | 'register' | 'forgot';

/** What the sign-in screen starts with. */
export interface AuthScreen {
  readonly view: AuthView;
  readonly phone: string;
  readonly notice: Message;
}

export interface SignedIn {
  readonly account: SignedInAccount;
  readonly client: ApiClient;
  readonly scope: AccountScope;
  /** Whether the host took the login. */
  readonly bound: Promise<boolean>;
}

/** A script that the director hands to the video studio. */
export interface SmartScriptApplication {
  readonly id: number;
  readonly scriptText: string;
  readonly imageRefs: readonly unknown[];
  readonly settings: unknown;
}

/** What another page asks the video tools to open with. */
export interface VideoToolsOpenRequest {
  readonly [field: string]: unknown;
  readonly id: number;
  readonly accountGeneration: number;
}

export interface RootState {
  /** Null while the workbench is shown. */
  readonly auth: AuthScreen | null;
  readonly signedIn: SignedIn | null;
  readonly navigation: Navigation;
  readonly rechargeWallet: Wallet;
  /** The place of the open chapter among `manualSections`; a negative one counts from the end. */
  readonly manualChapter: number;
  readonly smartScripts: Readonly<Record<string, SmartScriptApplication>>;
  readonly videoToolsRequests: Readonly<Partial<Record<BusinessMode, VideoToolsOpenRequest>>>;
}

const loginScreen: AuthScreen = { view: 'login', phone: '', notice: noMessage };

/** Back from an account page in the browser. */
const signInAgain = (phone: string, text: string): AuthScreen => ({
  view: 'login',
  phone: phone || '',
  notice: { text, tone: 'success' },
});

/** The state that every sign-in and sign-out resets. */
const freshWorkbench = { navigation: firstNavigation, smartScripts: {}, videoToolsRequests: {} };

/** The root store: the login, the navigation and hand-overs between pages. */
export class RootStore {
  private readonly store = createStore<RootState>(() => ({
    auth: loginScreen,
    signedIn: null,
    rechargeWallet: 'image',
    manualChapter: 0,
    ...freshWorkbench,
  }));
  private handOvers = 0;

  subscribe = this.store.subscribe;
  getState = this.store.getState;

  /** The caller loads `createClient`, whose calls would double the code of the sign-in screen. */
  signIn = (session: AccountSession, createClient: typeof createApiClient): void => {
    this.enterSession({ session, createClient });
    this.change({ auth: null });
  };

  /** Doesn't call the service's logout, and keeps the remembered login. */
  signOut = (notice = ''): void => {
    this.enterSession(null);
    this.change({ auth: { ...loginScreen, notice: { text: notice, tone: 'error' } } });
  };

  showAuth = (view: AuthView, phone = this.state.auth?.phone ?? ''): void => {
    this.change({ auth: { view, phone, notice: noMessage } });
  };

  /** Handles deep links until the returned function is called. */
  listen = (): (() => void) => {
    const ends = [
      orvanta.onRegisterSuccess(({ phone }) => this.change({ auth: signInAgain(phone, '注册成功，请登录') })),
      orvanta.onPasswordSuccess(({ scene, phone }) => {
        this.enterSession(null);
        clearRememberedLogin();
        const done = scene === 'change_password' ? '密码已修改' : '密码已重置';
        this.change({ auth: signInAgain(phone, `${done}，请重新登录`) });
      }),
      orvanta.onNavigatePage(({ page }) => this.navigateTo(page)),
    ];
    return () => {
      for (const end of ends) end();
    };
  };

  navigateTo = (page: string, businessMode?: BusinessMode): void => {
    const navigation = navigate(this.state.navigation, page, businessMode);
    if (navigation === this.state.navigation) return;
    if (page === 'video_subtitle_erase')
      this.requestVideoTools({ tool: 'erase_standard' }, businessMode ?? this.state.navigation.businessMode);
    this.moveTo(navigation);
  };

  /** Skips the checks of `navigateTo`: for development pages only. */
  showPlace = (place: Place): void => this.moveTo(show(this.state.navigation, place));

  /** Mounts a page whose work must go on, without showing it. */
  keepPage = (place: Place): void => this.change({ navigation: keep(this.state.navigation, place) });

  changeBusinessMode = (businessMode: BusinessMode): void =>
    this.moveTo(changeBusinessMode(this.state.navigation, businessMode));

  returnFromGuide = (): void => this.moveTo(returnFromGuide(this.state.navigation));

  showOverview = (overviewOpen: boolean): void =>
    this.change({ navigation: { ...this.state.navigation, overviewOpen } });

  setRechargeWallet = (rechargeWallet: RootState['rechargeWallet']): void => this.change({ rechargeWallet });

  openRechargeWallet = (wallet: RootState['rechargeWallet']): void => {
    this.setRechargeWallet(wallet);
    this.navigateTo('recharge');
  };

  showManualChapter = (manualChapter: number): void => this.change({ manualChapter });

  /** The last chapter of the manual. */
  openPointRules = (): void => {
    this.showManualChapter(-1);
    this.navigateTo('guide');
  };

  openAgent = (handoff: CanvasAgentHandoff): void => {
    const key = handoffStorageKey(this.state.signedIn?.scope.accountScope ?? '');
    surroundings.windowStorage.setItem(key, JSON.stringify(handoff));
    this.navigateTo('ai_agent_workflow');
  };

  openVideoTools = (request: Readonly<Record<string, unknown>>, businessMode: BusinessMode): void => {
    if (!this.state.signedIn) return;
    this.requestVideoTools(request, businessMode);
    this.navigateTo('video_tools', businessMode);
  };

  applySmartScript = (script: Omit<SmartScriptApplication, 'id'>, businessMode: BusinessMode): void => {
    if (!this.current) return;
    const application = { ...script, id: this.nextId() };
    const key = workspaceKey(businessMode, 'video');
    this.change({ smartScripts: { ...this.state.smartScripts, [key]: application } });
    this.navigateTo('video', businessMode);
  };

  /** A newer script stays. */
  smartScriptApplied = (id: number, businessMode: BusinessMode): void => {
    const { [workspaceKey(businessMode, 'video')]: application, ...others } = this.state.smartScripts;
    if (this.current && application?.id === id) this.change({ smartScripts: others });
  };

  openNotification = (notice: ClientNotification): void => {
    if (!notice.read && notice.id !== ticketReplyNotification.id)
      this.state.signedIn?.account.markRead(notice);
    const page: PageKey | undefined = notice.kind === 'ticket' ? 'tickets' : notice.actionPage;
    if (page) this.navigateTo(page);
    else if (notice.actionUrl) openExternalLink(notice.actionUrl).catch(() => {});
  };

  private get current(): boolean {
    const { signedIn } = this.state;
    return signedIn !== null && isCurrentAccountScope(signedIn.scope);
  }

  private get state(): RootState {
    return this.store.getState();
  }

  private change(changes: Partial<RootState>): void {
    this.store.setState(changes);
  }

  /** Ends the previous login, so that none of its state reaches the next, and starts the new one. */
  private enterSession(
    login: { session: AccountSession; createClient: typeof createApiClient } | null,
  ): void {
    this.state.signedIn?.account.stop();
    if (this.state.signedIn) setTemplateLibraryUnlocked(false);
    const scope = beginAccountScope(login?.session);
    const bound = bindPlatformAccountSession(login?.session ?? null, scope);
    if (!login) {
      this.change({ signedIn: null, ...freshWorkbench });
      return;
    }
    // A reload keeps the window's storage, and with it the flag of an account that never signed out.
    setTemplateLibraryUnlocked(false);
    claimOutputDirs();
    const { session, createClient } = login;
    const client = createClient({ accessToken: session.access_token });
    const account = new SignedInAccount({ session, scope, client, onExpired: this.signOut });
    this.change({ signedIn: { account, client, scope, bound }, ...freshWorkbench });
    account.start();
    account.showPage(firstNavigation.page);
  }

  private moveTo(navigation: Navigation): void {
    this.change({ navigation });
    this.state.signedIn?.account.showPage(navigation.page);
  }

  private requestVideoTools(request: Readonly<Record<string, unknown>>, businessMode: BusinessMode): void {
    const accountGeneration = this.state.signedIn?.scope.generation ?? 0;
    const opened = { ...request, id: this.nextId(), accountGeneration };
    this.change({ videoToolsRequests: { ...this.state.videoToolsRequests, [businessMode]: opened } });
  }

  private nextId(): number {
    this.handOvers += 1;
    return this.handOvers;
  }
}
