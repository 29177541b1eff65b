/*
 * Keeps the accounts, the login tokens and the points in memory. A token leads to its login, the
 * login to the account object, and `billedTo` from there to the account whose wallets pay. Amounts
 * are held in hundredths of a point, so 1.5 points are 150. Balances go down at the payer, while
 * the spending totals and limits belong to the account that placed the order.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { Refusal } from '../http/refusals';
import { type Hundredths, toHundredths } from './points';

export type WalletKind = 'image' | 'video';

export interface Account {
  id: number;
  username: string;
  name: string;
  phone: string;
  role: 'main' | 'sub';
  /** Who pays: the account itself, or the main account of a sub-account. */
  billedTo: number;
  wallets: Record<WalletKind, Hundredths>;
  spentToday: Hundredths;
  /**
   * For each of the limits null means that there is none.
   */
  dailyLimit: Hundredths | null;
  singleTaskLimit: Hundredths | null;
  spentInTotal: Hundredths;
  totalLimit: Hundredths | null;
  permissions: string[];
  /** Only created sub-accounts have one; the others share the service's. */
  password?: string;
  /** Set when a sub-account was deleted or disabled. */
  closed?: { status: 'deleted' | 'disabled'; at: string };
}

interface Login {
  account: Account;
  device: string;
  /** Set when another device took this one's place. */
  replaced: boolean;
}

const start = (id: number, username: string, name: string, points: number): Account => ({
  id,
  username,
  name,
  phone: `1380000${id}`,
  role: 'main',
  billedTo: id,
  wallets: { image: toHundredths(points), video: toHundredths(points) },
  spentToday: 0,
  dailyLimit: null,
  singleTaskLimit: null,
  spentInTotal: 0,
  totalLimit: null,
  permissions: ['*'],
});

/** The accounts, who is signed in, and their points. */
export class Accounts {
  readonly all: Account[] = [
    start(1001, 'main', '沐野生活馆', 500),
    { ...start(1002, 'sub', '运营小林', 0), role: 'sub', billedTo: 1001, singleTaskLimit: toHundredths(5) },
    start(2001, 'other', '知夏家居', 500),
    start(3001, 'empty', '新店筹备', 0),
  ];
  private readonly logins = new Map<string, Login>();
  private readonly password: string;

  constructor(password: string) {
    this.password = password;
  }

  named(username: string): Account | undefined {
    return this.all.find((account) => account.username === username);
  }

  addSubaccount(main: Account, facts: Pick<Account, 'username' | 'name'> & Partial<Account>): Account {
    if (this.named(facts.username)) throw new Refusal('usernameTaken');
    // One above the highest id in the list, so the first added account gets 3002.
    const id = Math.max(...this.all.map((account) => account.id)) + 1;
    // The order matters: the facts may replace the starting values, such as limits, but `role` and
    // `billedTo` come last and can't be changed by them.
    const added: Account = {
      ...start(id, facts.username, facts.name, 0),
      ...facts,
      role: 'sub',
      billedTo: main.id,
    };
    this.all.push(added);
    return added;
  }

  /** The account whose wallets pay for this one. */
  payer(account: Account): Account {
    return this.all.find(({ id }) => id === account.billedTo) ?? account;
  }

  signIn(username: string, password: string, device: string): { account: Account; token: string } {
    const account = this.named(username);
    // An unknown name, a closed account and a wrong password all get the same refusal. An
    // account's own password takes the place of the shared one.
    if (!account || account.closed || password !== (account.password ?? this.password))
      throw new Refusal('wrongPassword');
    const token = `${randomUUID()}.${randomBytes(16).toString('base64url')}`;
    this.logins.set(token, { account, device, replaced: false });
    return { account, token };
  }

  /** Whose login it is, whether or not it still counts. */
  holder(token: string): Account | undefined {
    return this.logins.get(token)?.account;
  }

  /**
   * The login holds the account object itself, so closing an account ends its open logins at their
   * next use.
   */
  signedIn(token: string): Account {
    const login = this.logins.get(token);
    if (!login || login.account.closed) throw new Refusal('loginEnded');
    if (login.replaced) throw new Refusal('deviceReplaced');
    return login.account;
  }

  /** Why the account can't spend so much: no balance falls below 0, and a sub-account keeps within its limits. */
  obstacle(account: Account, wallet: WalletKind, points: Hundredths): 'pointsShort' | 'limitReached' | null {
    // The balance comes first, so an account that is short of points and over a limit hears
    // `pointsShort`. An amount equal to the balance or a limit passes: with a task limit of 500,
    // 500 is fine and 501 is not.
    if (this.payer(account).wallets[wallet] < points) return 'pointsShort';
    const overTask = points > (account.singleTaskLimit ?? Number.POSITIVE_INFINITY);
    const overDay = account.spentToday + points > (account.dailyLimit ?? Number.POSITIVE_INFINITY);
    const overTotal = account.spentInTotal + points > (account.totalLimit ?? Number.POSITIVE_INFINITY);
    return overTask || overDay || overTotal ? 'limitReached' : null;
  }

  spend(account: Account, wallet: WalletKind, points: Hundredths): void {
    // Checking and subtracting happen without an `await` between them, so two requests at once
    // can't both spend the same last points. A refusal leaves every figure unchanged.
    const obstacle = this.obstacle(account, wallet, points);
    if (obstacle) throw new Refusal(obstacle);
    this.payer(account).wallets[wallet] -= points;
    account.spentToday += points;
    account.spentInTotal += points;
  }

  /**
   * Undoes `spend`, so it needs the same account, wallet and points as the charge.
   */
  refund(account: Account, wallet: WalletKind, points: Hundredths): void {
    this.payer(account).wallets[wallet] += points;
    account.spentToday -= points;
    account.spentInTotal -= points;
  }

  signOut(token: string): void {
    this.logins.delete(token);
  }

  /**
   * The login is marked and not deleted, so that `signedIn` can answer `deviceReplaced` instead of
   * `loginEnded`, and `holder` still finds the account.
   */
  replaceDevice(token: string): void {
    const login = this.logins.get(token);
    if (login) login.replaced = true;
  }
}
