/*
 * Tests the checks on capability documents and the options read from them, starting from the
 * published JSON. Helpers clone that document and alter the clone to mimic older, partly opened or
 * broken services. The first group feeds such clones to the full check and compares the path it
 * reports. The second asks the option functions what pages may offer, and the third covers the
 * video model, whose own check runs apart from the image schemas. Some tests pass the shared
 * original itself, so changes must go to a clone.
 */
import { describe, expect, test } from 'vitest';
import original from '../../service/capabilities/generation-v2.json';
import { UserRefusal } from '../errors/customerMessage';
import type { PlainRecord } from '../values/records';
import {
  assertGenerationV2Capabilities,
  assertMinimaxH3V2Capabilities,
} from './assertGenerationV2Capabilities';
import {
  generationV2EcommerceCountOptions,
  generationV2ImagePriceLabel,
  generationV2ImageResolutionOptions,
  requireGenerationV2Capability,
  requireGenerationV2EcommerceManualCapability,
  requireGenerationV2ImageSelection,
} from './capabilityOptions';
import { imageWorkflowSchema } from './imageWorkflowSchema';

// biome-ignore lint/suspicious/noExplicitAny: tests change the document at any depth
type Json = any;

/**
 * The callback edits a deep clone, so rows can't affect one another. Acceptance freezes a
 * document, but structuredClone gives an unfrozen copy even of frozen values, so the order of the
 * tests does not matter.
 */
const aDocument = (change: (document: Json, image: Json) => void = () => {}): Json => {
  // The image model alone; the tests of the video model add it.
  const document: Json = structuredClone({ ...original, models: original.models.slice(0, 1) });
  change(document, document.models[0]);
  return document;
};
const workflowOf = (image: Json, id: string): Json =>
  image.workflows.find((workflow: Json) => workflow.id === id);

/**
 * Maps ratio names to pixel sizes. The two helpers below need both sides: the values fill the
 * `aspectRatio` enums, and the keys fill `unavailable_aspect_ratios`.
 */
const smallSizes = original.models[0]?.aspect_ratio_sizes as Record<string, string>;
const allRatios = Object.keys(smallSizes);

/** A service that has only opened the higher tiers of SKU pictures and image sets for some workflows. */
const withPendingTiers = (image: Json) => {
  for (const id of ['sku_image', 'ecommerce_set']) {
    const workflow = workflowOf(image, id);
    // A workflow without a manual schema would put undefined in this list; the filter drops it
    // before the loop writes to `properties`.
    for (const schema of [workflow.input_schema, workflow.manual_input_schema].filter(Boolean)) {
      schema.properties.resolution.enum = ['1K'];
      schema.properties.aspectRatio.enum = Object.values(smallSizes);
      // The conditions shrink together with the resolution enum: only the first one stays, beside
      // the single remaining 1K.
      schema.allOf = schema.allOf.slice(0, 1);
    }
    // The first tier is skipped and stays open, so the workflow still offers 1K.
    for (const tier of workflow.resolution_options.slice(1)) {
      // A blank reason is still a string, so the check accepts it, but trimming leaves nothing and
      // pages get the fallback text instead.
      Object.assign(tier, { available: false, disabled_reason: ' ', aspect_ratio_sizes: {} });
      tier.unavailable_aspect_ratios = allRatios;
    }
  }
};

/** A service from before the higher tiers. */
const withoutTiers = (image: Json) => {
  delete image.resolution_aspect_ratio_sizes;
  image.resolutions = image.enum_options.resolution = ['1K'];
  image.enum_options.aspectRatio = Object.values(smallSizes);
  for (const workflow of image.workflows) {
    // Without this field the options come from `onlyTier`, which builds a single 1K tier from the
    // workflow id.
    delete workflow.resolution_options;
    for (const schema of [workflow.input_schema, workflow.manual_input_schema].filter(Boolean)) {
      delete schema.allOf;
      // With one resolution left the schema states a `const` instead of an enum. `white_bg` gets
      // the same treatment for its size, because it has just one.
      schema.properties.resolution = { const: '1K', default: '1K' };
      schema.properties.aspectRatio =
        workflow.id === 'white_bg'
          ? { const: '1024x1024', default: '1024x1024' }
          : { enum: Object.values(smallSizes), default: '1024x1024' };
    }
  }
};

const reversedLists = (value: Json): Json => {
  // Inner lists are turned before the outer one, so [1, [2, 3]] becomes [[3, 2], 1]. `map` makes a
  // new array first, which keeps `reverse` from changing the shared original.
  if (Array.isArray(value)) return value.map(reversedLists).reverse();
  // The null test is needed because typeof null is 'object' and Object.entries(null) throws.
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([key, entry]) => [key, reversedLists(entry)]));
};

/** Where the document is refused; undefined when it is accepted. */
function refusedAt(document: unknown, check = assertGenerationV2Capabilities): unknown {
  try {
    check(document);
    return undefined;
  } catch (error) {
    // Any other error, such as a TypeError from reading a missing field, fails the test here
    // instead of passing as a refusal.
    expect(error).toBeInstanceOf(UserRefusal);
    expect((error as Error).message).toBe('服务器能力合同无法识别或不完整，当前模型暂不可用，请稍后重试');
    return (error as Error).cause;
  }
}

describe('the capability document', () => {
  test.each<[string, unknown]>([
    ['as published', aDocument()],
    ['with every list in another order', reversedLists(original)],
    ['from before the higher tiers', aDocument((_, image) => withoutTiers(image))],
    ['with tiers that are still to come', aDocument((_, image) => withPendingTiers(image))],
    [
      'with new words and further limits',
      aDocument((_, image) => {
        image.workflows[0].input_schema.properties.prompt.description = '提示词';
        // Extra properties are tolerated inside a workflow's input schema, while the same `label`
        // under `field_schema` is refused in the table further down.
        image.workflows[0].input_schema.properties.label = { type: 'string' };
        image.limits.output_count.later = 1;
        image.workflows[1].submit_required_fields.push('quote_fingerprint');
      }),
    ],
  ])('is accepted %s', (_, document) => {
    expect(refusedAt(document)).toBeUndefined();
    // `toBe` compares identity: the check hands back the very object it was given, not a copy.
    expect(assertGenerationV2Capabilities(document)).toBe(document);
  });

  test('is frozen once accepted', () => {
    const document = aDocument();
    assertGenerationV2Capabilities(document);
    expect(() => document.models[0].workflows[0].input_schema.required.pop()).toThrow(TypeError);
    // The new model object shares its nested, already frozen values with the accepted one.
    // Acceptance of the old model must not carry over to it.
    const changed = { ...document, models: [{ ...document.models[0], resolutions: ['1K'] }] };
    expect(refusedAt(changed)).toBe('models[0].resolutions');
    // Here the model object is the accepted one, so the refusal shows that the top-level fields
    // are checked even when the model has passed before.
    expect(refusedAt({ ...document, success: false })).toBe('success');
  });

  // The first column is both the test name and the exact path expected in `cause`. The path names
  // where the contradiction is noticed, which need not be the edited field: deleting `input_modes`
  // from workflow 7 is reported at the `manual_input_schema` that was left behind.
  test.each<[string, (document: Json, image: Json) => void]>([
    ['success', (document) => delete document.success],
    ['contract_version', (document) => (document.contract_version = '2')],
    ['models', (document) => (document.models = [])],
    ['models[1].model', (document, image) => document.models.push(image)],
    ['models[0].disabled_reason', (_, image) => delete image.disabled_reason],
    [
      'models[0].disabled_reason',
      (_, image) => Object.assign(image, { available: false, disabled_reason: null }),
    ],
    ['models[0].submit_path', (_, image) => (image.submit_path = '/client/generation/submit')],
    ['models[0].max_reference_images', (_, image) => delete image.max_reference_images],
    ['models[0].enum_options.format', (_, image) => (image.enum_options.format = ['png'])],
    ['models[0].field_schema', (_, image) => (image.field_schema.label = { type: 'string' })],
    [
      'models[0].field_schema.image_refs.items.properties',
      (_, image) => (image.field_schema.image_refs.items.properties.label = { type: 'string' }),
    ],
    [
      'models[0].resolution_aspect_ratio_sizes.2K.1:1',
      (_, image) => (image.resolution_aspect_ratio_sizes['2K']['1:1'] = '2000x2000'),
    ],
    ['models[0].workflows[1].id', (_, image) => (image.workflows[1] = image.workflows[0])],
    ['models[0].workflows[0].workspace', (_, image) => (image.workflows[0].workspace = 'image')],
    [
      'models[0].workflows[0].input_schema.properties.prompt.default',
      (_, image) => (image.workflows[0].input_schema.properties.prompt.default = ''),
    ],
    [
      'models[0].workflows[1].input_schema.properties.output_count.maximum',
      (_, image) => (image.workflows[1].input_schema.properties.output_count.maximum = 12),
    ],
    [
      'models[0].workflows[0].submit_required_fields',
      (_, image) => (image.workflows[0].submit_required_fields = image.workflows[0].required_fields),
    ],
    ['models[0].workflows[0].input_modes', (_, image) => (image.workflows[0].input_modes = null)],
    ['models[0].workflows[7].manual_input_schema', (_, image) => delete image.workflows[7].input_modes],
    ['models[0].workflows[0].resolution_options', (_, image) => delete image.workflows[0].resolution_options],
    [
      'models[0].workflows[0].resolution_options[2]',
      (_, image) => (image.workflows[0].resolution_options[2].note = ''),
    ],
    [
      'models[0].workflows[6].resolution_options[1].available',
      (_, image) => {
        withPendingTiers(image);
        // Pending tiers alone are accepted, as shown above, so this flag causes the refusal: the
        // tier claims to be open while its sizes are empty and the schema allows only 1K.
        image.workflows[6].resolution_options[1].available = true;
      },
    ],
  ])('is refused for a difference at %s', (path, change) => {
    expect(refusedAt(aDocument(change))).toBe(path);
  });
});

describe('what pages may offer', () => {
  const off = (reason: string) => ({ available: false, disabled_reason: reason });

  test('a tier that can not be used now is listed with its reason', () => {
    const [small, large] = generationV2ImageResolutionOptions(
      aDocument((_, image) => withPendingTiers(image)),
      'sku_image',
    );
    expect(small).toMatchObject({ value: '1K', label: '1K', disabled: false, disabledReason: '' });
    // There is one ratio option for each key of the tier's sizes.
    expect(small?.ratioOptions).toHaveLength(15);
    expect(large).toMatchObject({
      value: '2K',
      disabled: true,
      disabledReason: '该档位暂不可用',
      ratioOptions: [],
    });

    const closed = aDocument((_, image) => Object.assign(image, off(' 维护中 ')));
    // Listing does not throw for a closed model. The model is looked at before the workflow and
    // the tier, so its trimmed reason appears on all three tiers.
    const reasons = generationV2ImageResolutionOptions(closed, 'poster').map(
      (option) => option.disabledReason,
    );
    expect(reasons).toEqual(['维护中', '维护中', '维护中']);
  });

  test('without higher tiers each workflow has one', () => {
    const document = aDocument((_, image) => withoutTiers(image));
    // Matching against an array also compares its length, so a second tier would fail this.
    expect(generationV2ImageResolutionOptions(document, 'white_bg')).toMatchObject([
      { value: '1K', aspectRatioSizes: { '1:1': '1024x1024' } },
    ]);
  });

  // The first row names a workflow that does not exist and still gets the model's message, because
  // the model's availability is tested before the workflow is looked up. In the last row the
  // document may list the workflow, but without a known schema it can't be used.
  test.each<[string, Json, string, string]>([
    [
      'the model is off',
      aDocument((_, image) => Object.assign(image, off(' '))),
      'none',
      '该模型尚未开放，请稍后重试',
    ],
    [
      'the workflow is off',
      aDocument((_, image) => Object.assign(workflowOf(image, 'poster'), off('明日开放'))),
      'poster',
      '明日开放',
    ],
    ['it is unknown', aDocument(), 'video', '服务器能力合同无法识别或不完整'],
    [
      'it has no schema',
      aDocument((_, image) =>
        image.workflows.push({
          id: 'product_main_fast',
          workspace: 'product_main',
          available: true,
          disabled_reason: null,
        }),
      ),
      'product_main_fast',
      '服务器能力合同无法识别或不完整',
    ],
  ])('no workflow when %s', (_, document, workflow, message) => {
    // A string given to `toThrow` need only be part of the message, so the rows can shorten the
    // contract text.
    expect(() => requireGenerationV2Capability(document, 'image_gpt_2_5', workflow)).toThrow(message);
  });

  test('image sets: counts and manual prompts', () => {
    expect(generationV2EcommerceCountOptions(original)).toEqual([1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12]);
    expect(requireGenerationV2EcommerceManualCapability(original).id).toBe('ecommerce_set');
    // Mimics the older variant of image sets. The counts, the minimum of items and the two manual
    // fields change together, since the document must still pass the check before any option is
    // read.
    const older = aDocument((_, image) => {
      const workflow = workflowOf(image, 'ecommerce_set');
      workflow.input_schema.properties.output_count.enum = [4, 6, 9, 12];
      workflow.input_schema.properties.items.minItems = 4;
      delete workflow.input_modes;
      delete workflow.manual_input_schema;
    });
    expect(generationV2EcommerceCountOptions(older)).toEqual([4, 6, 9, 12]);
    expect(() => requireGenerationV2EcommerceManualCapability(older)).toThrow(
      '服务端尚未开放Vessa3.5套图手动提示词',
    );
  });

  test('a collage is priced as one picture', () => {
    expect(generationV2ImagePriceLabel(original, 'detail')).toBe('按母图报价，裁切不另计');
    expect(generationV2ImagePriceLabel(original, 'poster')).toBe('按所选参数获取服务端报价');
  });

  const mismatch = '当前工作流的分辨率、比例与像素尺寸不一致，请重新选择';
  // In the first row no tier equals the missing resolution. In the last, looking up 'constructor'
  // gives undefined, which equals the missing pixel size, so only the separate `has` test refuses
  // it.
  test.each<[PlainRecord, string]>([
    [{ aspect_ratio: '1:1', aspectRatio: '1024x1024' }, '当前工作流不支持所选分辨率，请重新选择'],
    [{ resolution: '2K', aspect_ratio: '16:9', aspectRatio: '1280x720' }, mismatch],
    [{ resolution: '2K', aspect_ratio: 'constructor' }, mismatch],
  ])('the selection %j is refused', (selection, message) => {
    expect(() => requireGenerationV2ImageSelection(original, 'poster', selection)).toThrow(message);
  });
});

describe('the document for videos', () => {
  const video = original.models[1];
  const withVideo = (change: (image: Json, video: Json) => void = () => {}) =>
    aDocument((document, image) => {
      // The video model is cloned too, or a change such as the one to `points_per_second` would
      // reach the original.
      document.models.push(structuredClone(video));
      change(image, document.models[1]);
    });

  test('does not depend on the image schemas', () => {
    // The image model is left with a workflow that has only an id, and with empty limits. The
    // video check accepts this and returns the video model alone, while the full check refuses the
    // same document.
    const document = withVideo((image) => Object.assign(image, { workflows: [{ id: 'later' }], limits: {} }));
    expect(assertMinimaxH3V2Capabilities(document).models).toEqual([video]);
    expect(refusedAt(document)).toBe('models[0].limits.max_reference_images');
    expect(requireGenerationV2Capability(withVideo(), 'video_minimax_h3', 'video')).toEqual(video);
  });

  // A missing video model has no index, so its path uses the model id. The last two rows show that
  // the image entry is not ignored: its model and workflow ids must still be well formed.
  test.each<[string, Json]>([
    ['models.video_minimax_h3', aDocument()],
    [
      'models.video_minimax_h3.limits.points_per_second',
      withVideo((_, h3) => (h3.limits.points_per_second = 1)),
    ],
    ['models[0].workflows[0].id', withVideo((image) => (image.workflows = [{ id: ' poster' }]))],
    ['models[0].model', withVideo((image) => (image.model_id = 'image_gpt'))],
  ])('is refused for a difference at %s', (path, document) => {
    expect(refusedAt(document, assertMinimaxH3V2Capabilities)).toBe(path);
  });
});

test('the expected schema follows the published variant', () => {
  const schema: Json = imageWorkflowSchema('buyer_show', 'buyer_show', {
    highResolution: true,
    buyerShowRestricted: true,
  });
  expect(schema.properties.aspectRatio.enum).toHaveLength(30);
  expect(schema.properties.aspectRatio.default).toBe('2880x2880');
  // The last condition has no `required` in its `if`, so a missing resolution does not by itself
  // rule it out, unlike the first two.
  expect(schema.allOf.map((tier: Json) => tier.if.required)).toEqual([
    ['resolution'],
    ['resolution'],
    undefined,
  ]);
  // Null marks a workflow without a schema, so callers must handle it before reading `properties`.
  expect(imageWorkflowSchema('hot_clone_fast', 'hot_clone_fast')).toBeNull();
});
