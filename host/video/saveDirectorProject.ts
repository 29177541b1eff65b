/*
 * Creates the folder tree of a director project and stores the project in it as JSON. Saving
 * settles on a root folder, creates the tree and then writes the main file and a copy. The default
 * root and the folder creation are exported, because merging videos puts its logs and its output
 * into the same tree.
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { DirectorProjectRequest, DirectorProjectResult } from '../../contracts/bridge/videoChannels';
import { asPlainObject } from '../../contracts/values/records';
import { safeFilePart } from '../../contracts/values/safeFilePart';
import type { HostContext } from '../bridge/HostContext';
import { replaceFile } from '../files/replaceFile';
import { usableName } from '../files/usableName';
import { defaultOutputRoot } from '../results/defaultOutputRoot';

type Host = Pick<HostContext, 'desktop'>;

export const defaultDirectorProjectRoot = (host: Host): string =>
  join(defaultOutputRoot(host), 'AI一键出片项目');

/**
 * The first 19 characters of the ISO time are whole seconds in UTC. Without dashes and colons they
 * leave eight digits, an underscore and six digits; Windows allows no colons in names.
 */
function directorProjectFolderName(name = ''): string {
  const time = new Date().toISOString().slice(0, 19).replace(/[-:]/g, '').replace('T', '_');
  return usableName(`${safeFilePart(name || 'AI一键出片项目')}_${time}`);
}

export async function ensureDirectorProjectFolders(root: string) {
  const assets = join(root, '素材');
  const folders = {
    root,
    script: join(root, '脚本'),
    assets,
    product: join(assets, '商品图'),
    character: join(assets, '角色图'),
    scene: join(assets, '场景图'),
    prop: join(assets, '道具图'),
    storyboard: join(root, '故事板'),
    shotVideo: join(root, '分镜视频'),
    finalVideo: join(root, '成片'),
    logs: join(root, 'logs'),
  };
  // `recursive` creates missing parents and accepts existing folders, so the order doesn't matter
  // and a project can be saved or merged into again.
  await Promise.all(Object.values(folders).map((folder) => mkdir(folder, { recursive: true })));
  return folders;
}

export async function saveDirectorProject(
  host: Host,
  request: DirectorProjectRequest,
): Promise<DirectorProjectResult> {
  // A given `projectDir` is used as it is, so saving again replaces the files in it. Otherwise a
  // new folder with a time stamp is made below `rootDir` or the default root. Blank texts count as
  // not given.
  const projectDir =
    request.projectDir?.trim() ||
    join(
      request.rootDir?.trim() || defaultDirectorProjectRoot(host),
      directorProjectFolderName(request.projectName),
    );
  const folders = await ensureDirectorProjectFolders(projectDir);
  // The project's own fields are spread first, so the three below win over fields of the same
  // name.
  const project = {
    ...asPlainObject(request.project),
    project_name: request.projectName || 'AI 一键出片项目',
    saved_at: new Date().toISOString(),
    local_project_dir: projectDir,
  };
  const text = JSON.stringify(project, null, 2);
  const projectJsonPath = join(projectDir, 'project.json');
  // This is the file that counts: if it can't be written, the whole save rejects.
  await replaceFile(projectJsonPath, text, { mode: 0o666 });
  // Only a copy: the project is saved without it.
  await replaceFile(join(folders.script, 'script.json'), text, { mode: 0o666 }).catch(() => {});
  return { ok: true, projectDir, projectJsonPath, folders };
}
