/*
 * Checks both ways of dropping a tool's unsupported parameters: from the form that a capability
 * describes, and from a body about to be sent.
 */
import { expect, test } from 'vitest';
import { filterVideoToolCapability, stripVideoToolUnsupportedFields } from './videoToolFilter';

test('unsupported parameters leave the form; a required one switches the tool off', () => {
  // The spellings here differ from the listed `keep_audio`, so the test also covers the matching
  // of names.
  const table = { video_url: {}, keepAudio: {} };
  const capability = {
    model: 'video_upscale_hd',
    field_schema: table,
    enum_options: table,
    optional_fields: ['KEEP-AUDIO', 'seed'],
  };
  const kept = { video_url: {} };
  expect(filterVideoToolCapability(capability)).toEqual({
    ...capability,
    field_schema: kept,
    enum_options: kept,
    optional_fields: ['seed'],
  });
  expect(filterVideoToolCapability({ ...capability, required_fields: ['keep_audio'] })).toMatchObject({
    enabled: false,
    available: false,
  });
  // `toBe` compares identity: a model without a list keeps the very same table.
  expect(filterVideoToolCapability({ ...capability, model: 'upscale' })?.field_schema).toBe(table);
});

test("a body loses its own tool's unsupported fields at any depth, and may not set the processed range", () => {
  const body = {
    model: '',
    model_id: 'video_replace_person',
    params: [{ preserveAction: true, target_fps: 30 }],
  };
  // `target_fps` stays because it is listed for the other tool only.
  expect(stripVideoToolUnsupportedFields(body).params).toEqual([{ target_fps: 30 }]);
  expect(() => stripVideoToolUnsupportedFields({ params: { RunningHub_Load_Seconds: 1 } })).toThrow(
    '视频处理范围由服务端',
  );
});
