/*
 * Pins down which references to material may leave the client and in what form. The normalizing
 * functions are expected to drop a bad entry silently, while `assertUploadedVideoMaterials` throws
 * one of two messages. `LOCAL` feeds both sides, so a sample added there has to be dropped by the
 * one and refused by the other.
 */
import { describe, expect, test } from 'vitest';
import {
  assertUploadedVideoMaterials,
  buildHelpWriteBody,
  normalizeAnalysisImageRefs,
  normalizeAnalysisVideoRefs,
  normalizeHelpWriteAssets,
  normalizeImageRefs,
} from './assetReferences';

const LOCAL = [
  'file:///home/me/1.png',
  'data:image/png;base64,AAAA',
  'blob:https://a.cn/1',
  'orvx-local://asset/1.png',
  'C:\\图片\\1.png',
  '\\\\nas\\图片\\1.png',
];

describe('normalizeImageRefs', () => {
  const entry = { label: '@图片1', role: 'product' };

  // In the second case the local `assetId` outranks the web address, so the entry goes. In the
  // third a sound `asset_id` keeps the entry, and the local values beside it are left out.
  test.each(LOCAL)('%s never leaves the client', (url) => {
    expect(normalizeImageRefs([{ ...entry, url }])).toEqual([]);
    expect(normalizeImageRefs([{ ...entry, assetId: url, url: 'https://a.cn/1' }])).toEqual([]);
    expect(normalizeImageRefs([{ ...entry, asset_id: 'a1', image_id: url, id: url, url }])).toEqual([
      { placeholder: '@图片1', label: '@图片1', asset_id: 'a1', role: 'product' },
    ]);
  });

  test('reads every spelling and writes one, in a fixed order', () => {
    const ref = {
      placeholder: '@图片1',
      role: ' style ',
      imageUrl: 'https://a.cn/1',
      file_name: '1.png',
      id: 7,
    };
    // Compared as JSON text because `toEqual` ignores the order of keys.
    expect(JSON.stringify(normalizeImageRefs([ref]))).toBe(
      '[{"placeholder":"@图片1","id":"7","url":"https://a.cn/1","fileName":"1.png","label":"@图片1","role":"style"}]',
    );
  });

  // The entries lack, in turn, a role, a mark and a reference; a bare object in place of a list
  // gives an empty list.
  test('drops what names no role, mark or reference', () => {
    const url = 'https://a.cn/1';
    expect(normalizeImageRefs([{ label: '1', url }, { role: 'product', url }, entry, null, 'x'])).toEqual([]);
    expect(normalizeImageRefs({ ...entry, url })).toEqual([]);
  });
});

// The second entry fails merely for having a `url` key, even an empty one. In the fifth, a sound
// `asset_id` does not make up for a local `image_id`.
test('analysis references are ids of the service with a known role', () => {
  const role = 'product_image';
  expect(
    normalizeAnalysisImageRefs([
      { role, imageId: 'i1', placeholder: '@图片1' },
      { role, asset_id: 'a1', url: '' },
      { role: 'product', asset_id: 'a2' },
      { role, asset_id: 'https://a.cn/1' },
      { role, asset_id: 'a3', image_id: 'C:/1.png' },
      { role },
    ]),
  ).toEqual([{ placeholder: '@图片1', image_id: 'i1', role }]);
  expect(normalizeAnalysisVideoRefs([{ role: 'reference_video', videoId: 'v1' }])).toEqual([
    { video_id: 'v1', role: 'reference_video' },
  ]);
});

// A null result means that the whole entry is dropped. The text '3' wins over the number 4 because
// it is read first, and is then left out for not being a number.
test.each([
  [
    { asset_id: 'a1', type: 'image', duration: 3 },
    { asset_id: 'a1', asset_type: 'image', duration_seconds: 3 },
  ],
  [{ asset_id: 'a1', duration_seconds: '3', durationSeconds: 4 }, { asset_id: 'a1' }],
  [{ assetUrl: 'https://a.cn/1' }, { asset_url: 'https://a.cn/1' }],
  [{ asset_id: 'a1', asset_url: 'ftp://a.cn/1' }, { asset_id: 'a1' }],
  [{ asset_id: 'a1', asset_url: 'blob:https://a.cn/1' }, { asset_id: 'a1' }],
  [{ asset_id: 'a1', asset_url: 'C:/1.png' }, null],
  [{ asset_id: 'a1', video_id: 'blob:https://a.cn/1' }, null],
  [{ asset_id: 'https://a.cn/1' }, null],
  [{ asset_id: 'a1', price: 1 }, null],
  [{ asset_id: 'a1', data: '' }, null],
  [{ asset_url: 'ftp://a.cn/1' }, null],
])('help-write material %o', (entry, sent) => {
  expect(normalizeHelpWriteAssets([{ role: 'product', ...entry }])).toEqual(
    sent ? [{ role: 'product', ...sent }] : [],
  );
});

// An explicit false beats the wish in `options`, and a truthy 1 is sent as true.
test.each([
  [
    { text: ' 新品 ', platform: 'tb' },
    { platform: 'tb', text_ideas: ['新品'] },
  ],
  [{ text_ideas: ['a', ' ', null], text: 'b' }, { text_ideas: ['a'] }],
  [
    { need_video_breakdown: false, options: { analyze_reference_video: true, analyze_audio: 1 } },
    { need_audio_analysis: true },
  ],
  [{ text: '', options: {} }, {}],
])('help-write body of %o', (body, sent) => {
  expect(buildHelpWriteBody(body, {})).toEqual(sent);
});

// Images come before audio whatever the order of the arguments, and a value that is no list adds
// nothing.
test('help-write material of all kinds arrives as one list', () => {
  const audio = { role: 'voice', audio_id: 'v1' };
  const image = { role: 'product', image_id: 'i1' };
  expect(buildHelpWriteBody({}, { audioRefs: [audio], imageRefs: [image], assets: 'x' })).toEqual({
    assets: [image, audio],
  });
});

describe('assertUploadedVideoMaterials', () => {
  const NOT_UPLOADED = '视频素材必须先上传并使用服务端引用，不能提交本地路径或内联数据';
  const BAD_ADDRESS = '视频素材地址不能包含凭证或非法字符';

  test.each([...LOCAL, ' c:/1.png', '/home/me/1.png'])('refuses "%s" as material', (text) => {
    expect(() => assertUploadedVideoMaterials({ params: { first_frame_url: text } })).toThrow(NOT_UPLOADED);
    expect(() => assertUploadedVideoMaterials({ image_urls: ['https://a.cn/1', text] })).toThrow(
      NOT_UPLOADED,
    );
    // `reference` marks all that lies beneath it as material, however deep and whatever the inner
    // names.
    expect(() => assertUploadedVideoMaterials({ reference: { any: { depth: text } } })).toThrow(NOT_UPLOADED);
  });

  test.each(['https://me:pw@a.cn/1', 'https://a.cn/1 2', 'https://'])('refuses the address "%s"', (url) => {
    expect(() => assertUploadedVideoMaterials({ video_url: url })).toThrow(BAD_ADDRESS);
  });

  // The prompt starts with a slash, which would be refused in a material field.
  test('accepts web addresses and any text outside material fields', () => {
    const request = {
      image_urls: ['https://a.cn/1'],
      prompt: '/imagine C:/',
      duration: 5,
      lastFrameUrl: null,
    };
    expect(() => assertUploadedVideoMaterials(request)).not.toThrow();
  });
});
