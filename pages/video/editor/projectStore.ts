import { asPlainObject } from '../../../contracts/values/records';
import { keepRecentKeys } from '../../base/keepRecentKeys';
import { readStoredJson } from '../../base/readStoredJson';
import { surroundings } from '../../base/surroundings';
import { writeIfRoom } from '../../base/writeIfRoom';
import type { CropRect, Edit, EditorProject, EditorTrack } from './EditorProject';

interface EditorOperation {
  opId: string;
  projectId: string;
  seq: number;
  kind: 'snapshot';
}

const OPERATIONS_KEY = 'orvx.video-editor.operations.v1';
const MAX_PROJECTS = 100;
const MAX_OPERATIONS = 50;
const projectKey = (projectId: string) => `orvx.video-editor.project.v1:${projectId}`;

export const projectIdOf = (file: File | undefined): string =>
  file ? `proj_${file.name}_${file.size}_${file.lastModified}` : '';

const hasNumbers = (value: unknown, ...names: string[]): boolean =>
  names.every((name) => Number.isFinite(asPlainObject(value)[name]));

function isTrack(value: unknown): value is EditorTrack {
  const { clips } = asPlainObject(value);
  return Array.isArray(clips) && clips.every((clip) => hasNumbers(clip, 'sourceInUs', 'sourceOutUs'));
}

/** The usable fields of a stored project. */
export function loadEditorProject(projectId: string): Partial<Edit> {
  const { tracks, sourceInUs, sourceOutUs, crop } = asPlainObject(readStoredJson(projectKey(projectId)));
  return {
    ...(Array.isArray(tracks) && tracks.every(isTrack) && { tracks }),
    ...(typeof sourceInUs === 'number' && { sourceInUs }),
    ...(typeof sourceOutUs === 'number' && { sourceOutUs }),
    ...(hasNumbers(crop, 'x', 'y', 'width', 'height') && { crop: crop as CropRect }),
  };
}

export function saveEditorProject(project: EditorProject): void {
  const { projectId, updatedAt } = project;
  writeIfRoom(projectKey(projectId), JSON.stringify(project));
  keepRecentKeys(projectKey(''), projectId, MAX_PROJECTS);
  const opId = `op_${updatedAt.toString(36)}_${surroundings.randomUuid().slice(0, 4)}`;
  appendEditorOperation({ opId, projectId, seq: updatedAt, kind: 'snapshot' });
}

function appendEditorOperation(operation: EditorOperation): void {
  const stored = readStoredJson(OPERATIONS_KEY);
  const operations = [...(Array.isArray(stored) ? stored : []), operation].slice(-MAX_OPERATIONS);
  writeIfRoom(OPERATIONS_KEY, JSON.stringify(operations));
}
