// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import type { PlainRecord } from '../../../contracts/values/records';
import type { ApiClient } from '../../api/ApiClient';
import { beginAccountScope } from '../../base/accountScope';
import { readTask, taskOutcome } from './DigitalHumanTask';
import { TaskSubmitter } from './TaskSubmitter';
import { TaskTracker } from './TaskTracker';

test.each([
  ['video', { audio_url: 'a', cover_url: 'c' }, 'failed'],
  ['video', { result: { videoUrl: 'v' } }, 'done'],
  ['tts', { audio_url: 'a' }, 'done'],
] as const)('a failed %s task with %o counts as %s', (kind, fields, outcome) => {
  expect(taskOutcome(readTask(kind, { data: { status: 'FAILED', ...fields } }))).toBe(outcome);
});

test('a video that gets the reply of another request is found by its own request id', async () => {
  localStorage.clear();
  beginAccountScope({ actor_user_id: 1 });
  const items: PlainRecord[] = [];
  const client = {
    listDigitalHumanHistory: async () => ({ items }),
    async submitDigitalHumanTask({ client_request_id }: PlainRecord) {
      items.push({ task_id: 'own', client_request_id });
      return { task_id: 'foreign', client_request_id: 'another' };
    },
  };
  const tracker = new TaskTracker(client as unknown as ApiClient, () => {});
  await new TaskSubmitter(tracker).submit('video', [{ body: { script_text: '口播' } }]);
  expect(tracker.getState().video.map(({ id }) => id)).toEqual(['own']);
});

test('a video without a reply is not ordered again when its photo is uploaded anew', async () => {
  localStorage.clear();
  beginAccountScope({ actor_user_id: 1 });
  const photos: unknown[] = [];
  const client = {
    listDigitalHumanHistory: async () => ({ items: [] }),
    async submitDigitalHumanTask(body: PlainRecord) {
      photos.push(body.avatar_image_url);
      throw new ApiRequestError(0, {}, '超时');
    },
  };
  for (const [avatar_image_url, photoFile] of ['1 a.png', '2 a.png', '3 b.png'].map((photo) =>
    photo.split(' '),
  )) {
    // After a restart.
    const submitter = new TaskSubmitter(new TaskTracker(client as unknown as ApiClient, () => {}));
    await submitter.submit('video', [{ body: { script_text: '口播', avatar_image_url }, photoFile }]);
  }
  expect(photos).toEqual(['1', '3']);
});

test('a lost voice that is found while the one before it is being sent is not ordered again', async () => {
  localStorage.clear();
  beginAccountScope({ actor_user_id: 1 });
  const sent: PlainRecord[] = [];
  const found: PlainRecord[] = [];
  const client = {
    listDigitalHumanTtsTasks: async () => ({ items: found }),
    async submitDigitalHumanTtsTask(body: PlainRecord) {
      sent.push({ ...body, task_id: `dhtts_${sent.length}` });
      if (sent.length === 1) throw new ApiRequestError(503, '');
      found.push(...sent.slice(0, 1));
      await tracker.reconcilePendingJournal();
      return sent.at(-1);
    },
  };
  const tracker = new TaskTracker(client as unknown as ApiClient, () => {});
  const submitter = new TaskSubmitter(tracker);
  for (const scripts of ['b', 'ab'])
    await submitter.submit(
      'tts',
      [...scripts].map((script_text) => ({ body: { script_text } })),
    );
  expect(sent.map(({ script_text }) => script_text)).toEqual(['b', 'a']);
});
