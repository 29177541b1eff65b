import { useEffect, useState } from 'react';
import { surroundings } from '../../base/surroundings';
import type { Edit } from './EditorProject';
import { loadEditorProject, saveEditorProject } from './projectStore';

const AUTOSAVE_DELAY_MS = 800;

/** The edit of one video. A project that the user has not changed is never written. */
export function useProject(projectId: string, durationUs: number) {
  const isStored = projectId !== '' && durationUs > 0;
  const [loaded] = useState<Edit>(() => ({
    tracks: [],
    sourceInUs: 0,
    sourceOutUs: durationUs,
    crop: { x: 0, y: 0, width: 1, height: 1 },
    ...(isStored && loadEditorProject(projectId)),
  }));
  const [edit, setEdit] = useState(loaded);

  useEffect(() => {
    if (!isStored || edit === loaded) return;
    return surroundings.after(AUTOSAVE_DELAY_MS, () =>
      saveEditorProject({ ...edit, projectId, updatedAt: surroundings.now() }),
    );
  }, [edit, loaded, isStored, projectId]);

  return [edit, (changes: Partial<Edit>) => setEdit((current) => ({ ...current, ...changes }))] as const;
}
