/*
 * Binds one claim to the store, the login and the uploader, so that an operation only has to pass
 * grant ids and paths. resolve turns a grant id and a relative path into an absolute path;
 * authorize goes the other way and gives the form in which results name a file. outputFolder
 * creates the run's own folder, named after the claim, and outputPath gives paths below it.
 */
import { mkdir, stat } from 'node:fs/promises';
import type { HostContext } from '../../bridge/HostContext';
import type { ExternalAgentStore } from '../createExternalAgentStore';
import type { ExternalLocalRunClaim, RunnerLogin } from '../ExternalLocalRun';
import type { ExternalUploader } from '../uploads/createExternalAgentUploader';

export interface ExternalExecutorDeps {
  host: HostContext;
  store: ExternalAgentStore;
  login: RunnerLogin & { actorId: number };
  upload: ExternalUploader['upload'];
}

export type RunScope = ReturnType<typeof createRunScope>;

/** One run's access to files: every path is checked against the claim's grants, between two checks of the login. */
export function createRunScope(
  { host, store, login, upload }: ExternalExecutorDeps,
  claim: ExternalLocalRunClaim,
) {
  const folderName = `agent-${claim.id}`;

  // The second check matters when the login changes while the step runs: its result is dropped,
  // though what the step did on the disk remains.
  async function guarded<Result>(step: () => Promise<Result>): Promise<Result> {
    login.assertCurrent();
    const result = await step();
    login.assertCurrent();
    return result;
  }

  const resolve = (grantId: string, path: string) =>
    guarded(() => store.resolve(login.account, claim.directory_grant_ids, grantId, path));

  async function authorize(path: string) {
    const { id, relative } = await guarded(() =>
      store.authorizePath(login.account, claim.directory_grant_ids, path),
    );
    return { directory_id: id, relative_path: relative };
  }

  return {
    host,
    login,
    guarded,
    resolve,
    authorize,
    upload: (path: string, kind: string) => upload(path, kind, claim),
    // authorize comes before stat, so a path that it refuses is never measured.
    fileResult: async (path: string) => ({ ...(await authorize(path)), size: (await stat(path)).size }),
    outputPath: (grantId: string, path: string) => resolve(grantId, `${folderName}/${path}`),

    /** Fails when the folder exists: a run never writes among older files. */
    async outputFolder(grantId: string): Promise<string> {
      const folder = await resolve(grantId, folderName);
      // Without the recursive option, mkdir rejects an existing folder, so a second call for the
      // same grant in one run fails too.
      await guarded(() => mkdir(folder));
      return folder;
    },
  };
}
