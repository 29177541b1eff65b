import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type PoseTask, poseResultAccessPath } from '../../../../contracts/pose/PoseTask';
import { openTestPage } from '../../../api/testing/openTestPage';
import { beginAccountScope } from '../../../base/accountScope';
import { createPoseAutoSaver } from './createPoseAutoSaver';

/** The files by the key that the host knows them by: it answers a known key with its file. */
let files: Map<string, string>;

beforeEach(() => {
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
  files = new Map();
  vi.stubGlobal('orvanta', {
    async saveGeneratedImages({ images = [''], resultKeys = [''] }) {
      const [key = '', image = ''] = [resultKeys[0], images[0]];
      if (!files.has(key)) files.set(key, image);
      return { results: [{ index: 0, path: files.get(key), error: '' }] };
    },
    fileUrls: async (paths: string[]) => paths,
  });
});
afterEach(() => vi.unstubAllGlobals());

test('an output that is generated again is saved beside the earlier one, each once', async () => {
  const task = (status: string, attemptCount: number) => {
    const output = { subTaskId: 's', status, attemptCount, resultAccessPath: poseResultAccessPath('t', 's') };
    return { mainTaskId: 't', status, subTasks: [output] } as PoseTask;
  };
  let picture = '';
  const saver = createPoseAutoSaver('actor-1', {
    getPoseResultAccess: async () => ({ url: picture }) as never,
    queryPoseTask: async () => task('completed', 1),
  });
  const order = { outputDir: '/out', baseName: 't', incomplete: '', saved: String };

  picture = 'unverified';
  await saver.save(task('quality_pending', 1), order);
  for (const [attempt, made] of [
    [2, 'verified'],
    [2, 'verified'],
    [3, 'made once more'],
  ] as const) {
    picture = made;
    await saver.saveTask(task('completed', attempt), '/out');
  }
  expect([...files.values()]).toEqual(['unverified', 'verified', 'made once more']);
});
