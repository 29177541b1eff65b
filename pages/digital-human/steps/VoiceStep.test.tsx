// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { ApiClient } from '../../api/ApiClient';
import { beginAccountScope } from '../../base/accountScope';
import { Studio } from '../Studio';
import { VoiceStep } from './VoiceStep';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test('after a restart, the voices with a video are marked, also where the page no longer shows it', async () => {
  vi.stubGlobal('fetch', async () => new Response('{}'));
  beginAccountScope({ actor_user_id: 1 });
  const records = Array.from({ length: 30 }, (_, index) => ({
    task_id: `dh_${index}`,
    status: 'succeeded',
    script_text: `第 ${index} 条`,
    voice_id: 'v',
  }));
  const studio = new Studio({
    getDigitalHumanOptions: async () => ({}),
    listDigitalHumanTtsTasks: async () => ({ items: records }),
    listDigitalHumanHistory: async (limit = 0, start = 0) => ({
      items: records.slice(3).slice(start, start + limit),
    }),
  } as unknown as ApiClient);
  await studio.loadDigitalHumanOptions();
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  await act(async () => root.render(<VoiceStep studio={studio} />));
  expect(document.body.textContent?.match(/已用于视频/g)).toHaveLength(27);
  await act(async () => root.unmount());
});
