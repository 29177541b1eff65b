// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { readOptions } from '../options/readOptions';
import { VoiceBrowser } from './VoiceBrowser';

test('a voice that is left out by the filters is named, since it is still the one that is paid for', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const { voices } = readOptions({
    voices: [
      { id: 'a', name: '新闻女声', gender: 'female' },
      { id: 'b', name: '温润男声', gender: 'male' },
    ],
  });
  const place = document.createElement('div');
  const root = createRoot(place);
  await act(async () =>
    root.render(<VoiceBrowser previews={new Map()} voices={voices} voiceId="a" onSelect={() => {}} />),
  );
  const filter = async (gender: string) => {
    const field = [...place.querySelectorAll('select')].at(-1) as HTMLSelectElement;
    field.value = gender;
    await act(async () => field.dispatchEvent(new Event('change', { bubbles: true })));
    return place.querySelector('[role=status]')?.textContent;
  };
  expect(await filter('male')).toContain('新闻女声');
  expect(await filter('female')).toBeUndefined();
  await act(async () => root.unmount());
});
