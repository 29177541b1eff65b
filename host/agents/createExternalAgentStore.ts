import { randomUUID } from 'node:crypto';
import { mkdir, readdir, readFile, realpath, stat } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, resolve as normalize, parse, relative, sep } from 'node:path';
import { retryWhileHeld } from '../../desktop/system/retryWhileHeld';
import { errorCode } from '../files/errorCode';
import { queuePerKey, replaceFile } from '../files/replaceFile';
import type { ExternalLocalRun, ExternalRunJournal } from './ExternalLocalRun';
import { grantedPath, isInside } from './grantedPath';
import { isSafeId, safeId } from './safeId';

export interface ExternalDirectoryGrant {
  id: string;
  name: string;
  /** Canonical at the time of granting. Never leaves the host. */
  root: string;
}

/** Written before the bytes are sent, so that they are never sent twice. */
export interface ExternalUploadMemo {
  intent_id: string;
  file_name: string;
  content_type: string;
  size: number;
  confirmation_deadline_ms: number;
  source_changed?: true;
}

export interface StoreCodec {
  encode(text: string): Promise<string>;
  decode(stored: string): Promise<string>;
}

export type ExternalAgentStore = ReturnType<typeof createExternalAgentStore>;

/** The client's own folders. Of these, agents may be granted the asset library alone. */
export interface OwnFolders {
  userData: string;
  library: string;
}

const MAX_DIRECTORIES = 100;

/** Each account's folder grants, run journals and upload memos. The only source of paths that a run may touch. */
export function createExternalAgentStore(root: string, codec: StoreCodec, own: OwnFolders) {
  const grantsFile = (account: string) => join(root, safeId(account), 'directories.json');
  const runFile = (account: string, folder: 'runs' | 'uploads', id: string) =>
    join(root, safeId(account), folder, `${safeId(id)}.json`);
  /** Journals are never deleted and `sent` is final, so a poll need not decrypt these again. */
  const sentJournals = new Set<string>();

  async function read<Value>(file: string): Promise<Value | null> {
    try {
      return JSON.parse(await codec.decode(await retryWhileHeld(() => readFile(file, 'utf8'))));
    } catch (cause) {
      if (errorCode(cause) === 'ENOENT') return null;
      throw new Error('LOCAL_RECORD_UNREADABLE', { cause });
    }
  }

  async function write(file: string, value: unknown): Promise<void> {
    await mkdir(dirname(file), { recursive: true, mode: 0o700 });
    await replaceFile(file, await codec.encode(JSON.stringify(value)));
  }

  async function listDirectories(account: string): Promise<ExternalDirectoryGrant[]> {
    const file = grantsFile(account);
    try {
      return (await read(file)) ?? [];
    } catch {
      // When the file can be read and the keyring works, the key is lost for good. No grants is the safe state.
      await Promise.all([readFile(file), codec.encode('')]);
      return [];
    }
  }

  /** Canonical, as grants are. Creates the library's folder, which a new profile lacks. */
  async function ownFolders(): Promise<OwnFolders> {
    await mkdir(own.library, { recursive: true });
    const [userData, library] = await Promise.all([realpath(own.userData), realpath(own.library)]);
    return { userData, library };
  }

  /** Without stored grants that reach the client's own records. */
  async function usableGrants(account: string, allowed: string[]): Promise<ExternalDirectoryGrant[]> {
    const folders = await ownFolders();
    const grants = await listDirectories(account);
    return grants.filter((grant) => allowed.includes(grant.id) && !isPrivate(grant.root, folders));
  }

  return {
    root,
    ownFolders,
    listDirectories,

    async addDirectory(account: string, selected: string): Promise<ExternalDirectoryGrant> {
      if (!isAbsolute(selected)) throw new Error('INVALID_DIRECTORY');
      const folder = await realpath(selected);
      if (folder === parse(folder).root || !(await stat(folder)).isDirectory())
        throw new Error('INVALID_DIRECTORY');
      if (isPrivate(folder, await ownFolders())) throw new Error('PRIVATE_DIRECTORY');
      return queuePerKey(grantsFile(account), async () => {
        const grants = await listDirectories(account);
        const existing = grants.find((grant) => grant.root === folder);
        if (existing) return existing;
        if (grants.length >= MAX_DIRECTORIES) throw new Error('TOO_MANY_DIRECTORIES');
        const grant = { id: `dir_${randomUUID()}`, name: basename(folder), root: folder };
        await write(grantsFile(account), [...grants, grant]);
        return grant;
      });
    },

    async revokeDirectory(account: string, id: string): Promise<void> {
      safeId(id);
      await queuePerKey(grantsFile(account), async () => {
        const kept = (await listDirectories(account)).filter((grant) => grant.id !== id);
        await write(grantsFile(account), kept);
      });
    },

    async resolve(account: string, allowed: string[], id: string, path = ''): Promise<string> {
      if (!allowed.includes(safeId(id))) throw new Error('DIRECTORY_NOT_GRANTED');
      const grant = (await usableGrants(account, allowed)).find((entry) => entry.id === id);
      if (!grant) throw new Error('INVALID_DIRECTORY_PATH');
      return grantedPath(grant.root, path);
    },

    /** Of nested grants, the one granted first applies. */
    async authorizePath(account: string, allowed: string[], target: string) {
      if (!isAbsolute(target)) throw new Error('DIRECTORY_NOT_GRANTED');
      const file = isInside(own.library, normalize(target))
        ? join((await ownFolders()).library, relative(own.library, target))
        : normalize(target);
      const grant = (await usableGrants(account, allowed)).find((entry) => isInside(entry.root, file));
      if (!grant) throw new Error('DIRECTORY_NOT_GRANTED');
      const path = relative(grant.root, file).split(sep).join('/');
      await grantedPath(grant.root, path);
      return { id: grant.id, relative: path };
    },

    /** Skips an unreadable journal: it blocks its own run, but not the account's others. */
    async pendingRuns(account: string): Promise<ExternalLocalRun[]> {
      const names = await readdir(join(root, safeId(account), 'runs')).catch((error) => {
        if (errorCode(error) === 'ENOENT') return [];
        throw error;
      });
      const pending: ExternalLocalRun[] = [];
      for (const { name: id, ext } of names.map((name) => parse(name))) {
        if (ext !== '.json' || !isSafeId(id)) continue;
        const file = runFile(account, 'runs', id);
        if (sentJournals.has(file)) continue;
        const journal = await read<ExternalRunJournal>(file).catch(() => null);
        if (journal?.phase === 'sent') sentJournals.add(file);
        if (journal?.phase !== 'ready' && journal?.phase !== 'executing') continue;
        const { feature_key, operation } = journal;
        if (feature_key && operation) pending.push({ id, feature_key, operation });
      }
      return pending;
    },

    readJournal: async (account: string, id: string) =>
      read<ExternalRunJournal>(runFile(account, 'runs', id)),
    writeJournal: async (account: string, id: string, journal: ExternalRunJournal) =>
      write(runFile(account, 'runs', id), journal),
    readUpload: async (account: string, id: string) =>
      read<ExternalUploadMemo>(runFile(account, 'uploads', id)),
    writeUpload: async (account: string, id: string, memo: ExternalUploadMemo) =>
      write(runFile(account, 'uploads', id), memo),
  };
}

/** The user-data folder holds the records of every account. */
const isPrivate = (folder: string, { userData, library }: OwnFolders): boolean =>
  !isInside(library, folder) && (isInside(userData, folder) || isInside(folder, userData));
