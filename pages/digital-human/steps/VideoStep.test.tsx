// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import type { ApiClient } from '../../api/ApiClient';
import { beginAccountScope } from '../../base/accountScope';
import { Studio } from '../Studio';
import { readTask } from '../tasks/DigitalHumanTask';
import { VideoStep } from './VideoStep';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test('the form says how many of the ticked voices have a video already, and how many say something else than the form', async () => {
  beginAccountScope({ actor_user_id: 1 });
  const studio = new Studio({} as ApiClient);
  const audio = { status: 'succeeded', audio_url: 'https://cdn.test/a.mp3', voice_id: 'v' };
  for (const [index, status] of ['succeeded', 'failed'].entries()) {
    const script_text = `第${index}条`;
    studio.tracker.upsertTask(readTask('tts', { ...audio, task_id: `dhtts_${index}`, script_text }));
    studio.tracker.upsertTask(
      readTask('video', { task_id: `dhv_${index}`, status, script_text, voice_id: 'v' }),
    );
  }
  studio.change({ audioIds: ['dhtts_0', 'dhtts_1'] });
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  await act(async () => root.render(<VideoStep studio={studio} />));
  expect(document.body.textContent).toContain('1 条音频已用于视频，再次生成会重新扣点');
  expect(document.body.textContent).not.toContain('与现在的文案');
  await act(async () => studio.change({ script: '第0条', voiceId: 'v' }));
  expect(document.body.textContent).toContain('1 条音频与现在的文案或配音设置不同');
  await act(async () => studio.change({ speed: '1.2' }));
  expect(document.body.textContent).toContain('2 条音频与现在的文案或配音设置不同');
  await act(async () => root.unmount());
});
