// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import type { ApiClient } from '../api/ApiClient';
import { beginAccountScope } from '../base/accountScope';
import { Studio } from './Studio';
import { readTask } from './tasks/DigitalHumanTask';

test('a rewritten script joins the list, but does not replace what was typed meanwhile', async () => {
  beginAccountScope({ actor_user_id: 1 });
  const client = {
    async rewriteDigitalHumanScript() {
      studio.change({ script: '原文，再加一句' });
      return { script: '改写' };
    },
  };
  const studio = new Studio(client as unknown as ApiClient);
  studio.change({ script: '原文' });
  await studio.runScriptRewrite();
  expect(studio.getState().form).toMatchObject({
    script: '原文，再加一句',
    drafts: [{ text: '改写', source: 'ai' }],
  });
});

test.each([
  ['第二条', ['dhtts_2']],
  ['没有配音的文案', []],
])('a history record with the script %s is made again with the audios %j', (script, audioIds) => {
  beginAccountScope({ actor_user_id: 1 });
  const studio = new Studio({} as ApiClient);
  for (const [index, text] of ['第一条', '第二条'].entries()) {
    const audio = { task_id: `dhtts_${index + 1}`, status: 'succeeded', audio_url: 'https://cdn.test/a.mp3' };
    studio.tracker.upsertTask(readTask('tts', { ...audio, script_text: text, voice_id: 'v' }));
  }
  studio.change({ audioIds: ['dhtts_1'] });
  const record = { script, voice_id: 'v', avatar_image_url: 'https://cdn.test/a.png' };
  studio.reuseHistoryRecord(readTask('video', record));
  expect(studio.getState().form).toMatchObject({ script, audioIds });
});
