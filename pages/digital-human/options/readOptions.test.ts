/*
 * Feeds untidy replies and manifests to the readers and checks what the grouping, emotion and
 * price functions make of them.
 */
import { expect, test } from 'vitest';
import { emotionsForVoice, groupVoices } from './groupVoices';
import { localTtsPoints } from './priceTexts';
import { readOptions } from './readOptions';
import { parseVoicePreviewManifest } from './voicePreviews';

// The second 'b' shares its id with the first and is not placed again; 'c' is switched off, and
// the last voice has no id.
test('reads loosely shaped options and places each enabled voice once', () => {
  const options = readOptions({
    data: {
      video_generation_enabled: 'true',
      emotions: ['calm', 'happy'],
      voices: [
        { id: 'a', name: '新闻女声', gender: 'Female', language: 'zh-CN', supported_emotions: 'happy，sad' },
        { id: 'b', language: 'zh-CN' },
        { id: 'b', language: 'en' },
        { id: 'c', enabled: false },
        { name: '没有编号' },
      ],
    },
  });
  // The text 'true' is not a boolean, so video stays off, while a missing `enabled` counts as on.
  expect(options).toMatchObject({ enabled: true, videoEnabled: false });
  expect(groupVoices(options.voices, '', '', '').map(({ title, items }) => [title, items.length])).toEqual([
    ['推荐口播', 1],
    ['中性', 1],
  ]);
  // The full-width comma separates the ids; 'sad' is supported by the voice but not offered as an
  // emotion.
  expect(emotionsForVoice(options, 'a')).toMatchObject([{ id: 'happy' }]);
  expect([' \n', '字'.repeat(201)].map((text) => localTtsPoints(text, options.rules))).toEqual([0, 1]);
});

test('a preview never leads out of its folder', () => {
  // The backslash in 'a' becomes a leading slash and is stripped. 'b' falls to its two dots and
  // 'c' to its scheme.
  const previews = parseVoicePreviewManifest({ a: '\\a.mp3', b: '../b.mp3', c: 'https://other.test/c.mp3' });
  expect([...previews]).toEqual([['a', 'digital-human/voice-previews/a.mp3']]);
});
