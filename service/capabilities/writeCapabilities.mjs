// Writes generation-v2.json, the capability document that the service publishes, from the tables below.
// Usage: node service/capabilities/writeCapabilities.mjs
import { writeFileSync } from 'node:fs';

/**
 * Tier, then ratio, to the canvas. The schemas, the published size tables and the canvas's picture
 * model all draw on this table. The ratios 1:3 and 3:1 exist at 1K only.
 */
const canvases = {
  '1K': {
    '1:1': '1024x1024',
    '16:9': '1280x720',
    '9:16': '720x1280',
    '4:3': '1152x864',
    '3:4': '864x1152',
    '3:2': '1536x1024',
    '2:3': '1024x1536',
    '5:4': '1120x896',
    '4:5': '896x1120',
    '21:9': '1456x624',
    '9:21': '624x1456',
    '1:3': '688x2048',
    '3:1': '2048x688',
    '2:1': '1536x768',
    '1:2': '768x1536',
  },
  '2K': {
    '1:1': '2048x2048',
    '16:9': '2048x1152',
    '9:16': '1152x2048',
    '4:3': '2304x1728',
    '3:4': '1728x2304',
    '3:2': '2048x1360',
    '2:3': '1360x2048',
    '5:4': '2240x1792',
    '4:5': '1792x2240',
    '21:9': '2912x1248',
    '9:21': '1248x2912',
    '2:1': '3072x1536',
    '1:2': '1536x3072',
  },
  '4K': {
    '1:1': '2880x2880',
    '16:9': '3840x2160',
    '9:16': '2160x3840',
    '4:3': '3264x2448',
    '3:4': '2448x3264',
    '3:2': '3504x2336',
    '2:3': '2336x3504',
    '5:4': '3200x2560',
    '4:5': '2560x3200',
    '21:9': '3840x1648',
    '9:21': '1648x3840',
    '2:1': '3840x1920',
    '1:2': '1920x3840',
  },
};
const tiers = Object.keys(canvases);
/**
 * Taken from 1K, which has all the ratios of the other tiers. A ratio added only to 2K or 4K would
 * miss the aspect_ratio list in schemaOf and be refused.
 */
const ratios = Object.keys(canvases['1K']);
/**
 * The canvases of the three tiers in one list: 15 at 1K and 13 at each of the others, 41 in all.
 */
const allCanvases = tiers.flatMap((tier) => Object.values(canvases[tier]));
/**
 * Counts from 1: upTo(3) is [1, 2, 3].
 */
const upTo = (last) => Array.from({ length: last }, (_, index) => index + 1);

const TEXT = { type: 'string' };
const FILLED = { type: 'string', minLength: 1 };
const NULLABLE = { type: ['string', 'null'] };
/**
 * For workflows that take no prompt from the caller: null or white space passes, '杯子' does not. A
 * pattern applies to strings only, so null is not tested against it.
 */
const BLANK = { ...NULLABLE, pattern: '^\\s*$' };
const LINK = { ...TEXT, pattern: '^https?://' };
const TOKEN = { ...TEXT, pattern: '^@图片[1-9]$' };
/**
 * One text or a list of texts. No value is both, so oneOf works as a plain choice.
 */
const TEXTS = { oneOf: [TEXT, { type: 'array', items: TEXT }] };
const oneOfWords = (...words) => ({ type: 'string', enum: words });
const int = (minimum, maximum) => ({ type: 'integer', minimum, maximum });
const list = (minItems, maxItems, items) => ({ type: 'array', minItems, maxItems, items });
/**
 * Closes an object to unlisted properties. JSON Schema compares only with the properties of the
 * same schema object, so a field added in a sibling allOf or oneOf would still be refused; it has
 * to be listed here.
 */
const record = (properties) => ({ type: 'object', additionalProperties: false, properties });
/**
 * Exactly one of the two: with both, each branch fails on its not, and with neither, each fails on
 * its required.
 */
const either = [
  { required: ['asset_id'], not: { required: ['url'] } },
  { required: ['url'], not: { required: ['asset_id'] } },
];
/**
 * The type is a parameter because the list is used in two ways: 'array' in the workflow schemas
 * that validate, and 'array<object>' in field_schema, which only describes the field to readers.
 */
const references = (type, ...roles) => ({
  type,
  default: [],
  items: { ...record({ role: oneOfWords(...roles), asset_id: TEXT, url: TEXT }), oneOf: either },
});
/**
 * With both fields given, both branches match and oneOf fails, so an asset has either an id or a
 * link.
 */
const ASSET = {
  ...record({ asset_id: FILLED, url: LINK }),
  oneOf: [{ required: ['asset_id'] }, { required: ['url'] }],
};
/**
 * Rows and counts are lists of choices, while the columns are fixed. The schema by itself does not
 * tie the count to the rows, so a grid with more than one choice needs a further rule, as
 * DETAIL_GRID has.
 */
const grid = (rows, columns, shown) => ({
  ...record({
    slice_rows: { type: 'integer', enum: rows },
    slice_cols: { const: columns },
    display_output_count: { type: 'integer', enum: shown },
    client_result_flow: { const: 'collage_then_client_slice' },
    tile_ratio: FILLED,
    tile_aspect_ratio: FILLED,
  }),
  required: ['slice_rows', 'slice_cols', 'display_output_count'],
});
const square = grid([2], 2, [4]);
/**
 * Replaces the required list with a longer one. The detail grid does not ask for
 * client_result_flow, though the field is allowed there.
 */
const GRID = { ...square, required: [...square.required, 'client_result_flow'] };
/**
 * The two branches tie rows to count: 2 rows of 3 show 6 and 3 rows show 9. Without them, 2 rows
 * with a count of 9 would pass.
 */
const DETAIL_GRID = {
  ...grid([2, 3], 3, [6, 9]),
  oneOf: [
    { properties: { slice_rows: { const: 2 }, display_output_count: { const: 6 } } },
    { properties: { slice_rows: { const: 3 }, display_output_count: { const: 9 } } },
  ],
};
/**
 * Images are named by token, and no token may occur twice in one item. The negative prompt may be
 * left out or null.
 */
const ITEM = {
  ...record({
    index: int(1, 12),
    image_type: FILLED,
    ratio: { enum: ['1:1', '4:5', '3:4'] },
    references: { type: 'array', uniqueItems: true, items: TOKEN },
    prompt: FILLED,
    negative_prompt: NULLABLE,
  }),
  required: ['index', 'image_type', 'ratio', 'prompt'],
};
/**
 * The token is the name that an item's references use for this asset, so it is required beside the
 * role.
 */
const SET_ASSET = {
  ...record({
    asset_id: FILLED,
    url: LINK,
    role: { enum: ['product', 'model', 'scene', 'style', 'reference'] },
    token: TOKEN,
  }),
  required: ['role', 'token'],
  oneOf: either,
};

/**
 * The common fields for reference pictures. Here params may only be an empty object; a workflow
 * with a grid spreads this first and then puts its own params over it.
 */
const pictures = {
  image_refs: references('array', 'reference_image'),
  urls: TEXTS,
  params: record({}),
};
/**
 * Shared by the analysis and the manual form of a set, which differ in where the pictures come
 * from. The prompt has to be blank, since each item brings its own.
 */
const ecommerceSet = {
  prompt: BLANK,
  output_count: { type: 'integer', enum: upTo(12) },
  mode: { enum: ['main_image_set', 'detail_page_set'] },
  format: { enum: ['jpeg', 'png'], default: 'jpeg' },
  items: list(1, 12, ITEM),
};

/** What each workflow changes: its workspace, its properties, what it requires besides, what it forbids. */
const workflows = {
  poster: { workspace: 'poster', properties: pictures, required: ['prompt'] },
  multi_image: {
    workspace: 'multi_image',
    properties: { ...pictures, output_count: int(1, 10) },
    required: ['prompt'],
  },
  product_main: {
    workspace: 'product_main',
    properties: { ...pictures, params: GRID },
    required: ['params', 'prompt'],
  },
  detail: {
    workspace: 'detail',
    properties: { ...pictures, task_type: { const: 'detail_collage' }, params: DETAIL_GRID },
    required: ['params', 'task_type', 'prompt'],
  },
  white_bg: {
    workspace: 'white_bg',
    ratios: ['1:1'],
    properties: { ...pictures, aspect_ratio: { const: '1:1', default: '1:1' } },
    required: ['prompt'],
  },
  hot_clone_image: {
    workspace: 'poster',
    properties: {
      task_type: { const: 'hot_clone_image' },
      prompt: NULLABLE,
      user_requirements: NULLABLE,
      reference_roles: {
        ...record({ own_product: list(1, 1, ASSET), hot_reference: list(1, 1, ASSET) }),
        required: ['own_product', 'hot_reference'],
      },
    },
    required: ['task_type', 'reference_roles'],
    forbidden: ['image_refs', 'urls', 'role_indices'],
  },
  sku_image: {
    workspace: 'image',
    properties: {
      task_type: { const: 'sku_image' },
      prompt: BLANK,
      sku_quantity: int(1, 12),
      template_id: {
        ...oneOfWords(
          'detail_page_premium',
          'minimal_premium',
          'skincare_clean',
          'stock_up_set',
          'white_background',
        ),
        default: 'minimal_premium',
      },
      reference_mode: {
        ...oneOfWords('auto', 'background', 'composition', 'lighting', 'overall_style'),
        default: 'auto',
      },
      product_image_ref: ASSET,
      reference_image_refs: { type: 'array', maxItems: 3, items: ASSET, default: [] },
      selling_points: TEXTS,
    },
    required: ['task_type', 'sku_quantity', 'product_image_ref'],
    forbidden: ['image_refs', 'urls', 'size_tier', 'role_indices'],
  },
  ecommerce_set: {
    workspace: 'multi_image',
    properties: {
      task_type: { const: 'ecommerce_set' },
      ...ecommerceSet,
      analysis_id: { type: 'string', minLength: 1, maxLength: 80 },
    },
    required: ['task_type', 'output_count', 'analysis_id', 'mode', 'items'],
    forbidden: ['image_refs', 'urls', 'params.ecommerce_set', 'items.reference_asset_ids'],
    manual: {
      workspace: 'multi_image',
      properties: {
        task_type: { const: 'ecommerce_set' },
        ...ecommerceSet,
        input_mode: { const: 'manual' },
        assets: list(1, 9, SET_ASSET),
      },
      required: ['task_type', 'output_count', 'input_mode', 'assets', 'mode', 'items'],
      forbidden: ['image_refs', 'urls', 'params.ecommerce_set', 'items.reference_asset_ids', 'analysis_id'],
    },
  },
  buyer_show: {
    workspace: 'buyer_show',
    defaultTier: '4K',
    properties: {
      task_type: { const: 'buyer_show' },
      params: GRID,
      reference_roles: {
        ...record({ product: list(1, 1, ASSET), buyer_reference: list(0, 1, ASSET) }),
        required: ['product'],
      },
    },
    required: ['params', 'prompt', 'task_type', 'reference_roles'],
    forbidden: ['image_refs', 'urls', 'role_indices'],
  },
};

/** The canvases of a tier that a workflow offers. */
const sizesOf = (workflow, tier) =>
  Object.fromEntries(
    Object.entries(canvases[tier]).filter(([ratio]) => !workflow.ratios || workflow.ratios.includes(ratio)),
  );

/** Ties a tier to its ratios and canvases, and each ratio to its one canvas. */
function tierRule(workflow, tier) {
  // A workflow limited to certain ratios gets only their canvases, so for white_bg each tier
  // offers the single canvas of 1:1.
  const sizes = sizesOf(workflow, tier);
  // The tier that applies when the body names none: 4K for buyer_show and 1K for the others.
  const isDefault = tier === (workflow.defaultTier ?? '1K');
  // A properties test also passes when the property is absent, so the default tier's condition
  // covers a body without a resolution. The other tiers need required; otherwise such a body would
  // fall under all three rules at once, and no canvas belongs to every tier. Inside, a ratio fixes
  // its canvas only when both are given: at 2K, 3:4 allows 1728x2304 and nothing else.
  return {
    if: { properties: { resolution: { const: tier } }, ...(isDefault ? {} : { required: ['resolution'] }) },
    // biome-ignore lint/suspicious/noThenProperty: a keyword of JSON Schema
    then: {
      properties: {
        aspect_ratio: { enum: Object.keys(sizes) },
        aspectRatio: { enum: Object.values(sizes) },
      },
      allOf: Object.entries(sizes).map(([ratio, canvas]) => ({
        if: {
          required: ['aspect_ratio', 'aspectRatio'],
          properties: { aspect_ratio: { const: ratio } },
        },
        // biome-ignore lint/suspicious/noThenProperty: a keyword of JSON Schema
        then: { properties: { aspectRatio: { const: canvas } } },
      })),
    },
  };
}

/**
 * Builds the closed schema of one workflow from common fields, the workflow's own fields and one
 * rule per tier. It also serves the manual form, which is passed in as a workflow of its own under
 * the same id.
 */
function schemaOf(id, workflow) {
  const defaultTier = workflow.defaultTier ?? '1K';
  // The workflow's properties come last, so they replace the common ones: multi_image turns the
  // fixed output_count of 1 into 1 to 10. The defaults inform the reader, as checkBody's validator
  // does not fill them in. The forbidden list informs too; what refuses image_refs in sku_image is
  // that its properties do not name the field.
  return {
    ...record({
      model: { const: 'image_gpt_2_5' },
      model_id: { const: 'image_gpt_2_5' },
      business_mode: { enum: ['domestic', 'cross'] },
      client_request_id: { type: 'string', minLength: 1, maxLength: 120 },
      quote_fingerprint: { type: 'string', pattern: '^[a-f0-9]{64}$' },
      prompt: FILLED,
      aspect_ratio: { enum: ratios, default: '1:1' },
      aspectRatio: {
        enum: tiers.flatMap((tier) => Object.values(sizesOf(workflow, tier))),
        default: canvases[defaultTier]['1:1'],
      },
      resolution: { enum: tiers, default: defaultTier },
      workspace: { const: workflow.workspace },
      task_type: { enum: ['', id] },
      output_count: { const: 1 },
      ...workflow.properties,
    }),
    required: ['model', 'business_mode', 'workspace', ...workflow.required],
    allOf: tiers.map((tier) => tierRule(workflow, tier)),
    ...(workflow.forbidden ? { 'x-forbidden-fields': workflow.forbidden } : {}),
  };
}

/**
 * Derives the field lists and the size options from the same schema and tables that validate, so
 * what is announced and what is checked cannot drift apart.
 */
function workflowEntry([id, workflow]) {
  const schema = schemaOf(id, workflow);
  // The names include the workflow's own fields, because schemaOf has already merged them.
  const names = Object.keys(schema.properties);
  // A submit needs client_request_id on top, while the schema itself leaves it optional, so a body
  // without one still passes checkBody. Entries with a manual form also announce their input modes
  // and carry the second schema.
  return {
    id,
    workspace: workflow.workspace,
    available: true,
    disabled_reason: null,
    input_schema: schema,
    required_fields: schema.required,
    public_fields: names,
    optional_fields: names.filter((name) => !schema.required.includes(name)),
    submit_required_fields: [...schema.required, 'client_request_id'],
    resolution_options: tiers.map((tier) => {
      const sizes = sizesOf(workflow, tier);
      // Unavailable are the known ratios that this tier and workflow do not offer: 1:3 and 3:1 at
      // 2K for poster, and everything but 1:1 for white_bg.
      return {
        resolution: tier,
        available: true,
        disabled_reason: null,
        aspect_ratio_sizes: sizes,
        unavailable_aspect_ratios: ratios.filter((ratio) => !(ratio in sizes)),
      };
    }),
    ...(workflow.manual
      ? { input_modes: ['analysis', 'manual'], manual_input_schema: schemaOf(id, workflow.manual) }
      : {}),
  };
}

/**
 * The picture model as clients see it. The top-level field_schema only describes, with types such
 * as 'enum' that JSON Schema does not have; bodies are checked by the schemas within workflows.
 * Its maximum output_count of 12 is the highest of any workflow, while single pictures stay at 1
 * and multi_image at 10. checkBody compares model_revision with the request's, and modelRoutes
 * repeats the number, so the two change together.
 */
const image = {
  model: 'image_gpt_2_5',
  model_id: 'image_gpt_2_5',
  model_revision: 2,
  display_name: 'Vessa 3.5',
  category: 'image_generation',
  available: true,
  disabled_reason: null,
  submit_path: '/client/generation-v2/submit',
  quote_path: '/client/generation-v2/quote',
  query_path_template: '/client/generation-v2/tasks/{task_id}',
  supports_image_input: true,
  supports_video_input: false,
  supports_audio_input: false,
  required_fields: ['prompt'],
  optional_fields: ['aspect_ratio', 'aspectRatio', 'resolution', 'output_count', 'image_refs'],
  field_schema: {
    prompt: TEXT,
    aspect_ratio: { type: 'enum', default: '1:1' },
    aspectRatio: { type: 'enum', default: '1024x1024' },
    resolution: { type: 'enum', default: '1K' },
    output_count: { type: 'integer', default: 1, minimum: 1, maximum: 12 },
    image_refs: references('array<object>', 'reference_image'),
  },
  enum_options: { aspect_ratio: ratios, aspectRatio: allCanvases, resolution: tiers },
  limits: {
    supports_image_input: true,
    supports_video_input: false,
    supports_audio_input: false,
    max_reference_images: null,
    reference_limit_source: 'upstream_not_documented',
    output_count: { single: 1, multi_image_max: 10, ecommerce_set_max: 12 },
  },
  aspect_ratio_sizes: canvases['1K'],
  resolution_aspect_ratio_sizes: canvases,
  resolutions: tiers,
  default_aspect_ratio: '1:1',
  default_output_count: 1,
  max_reference_images: null,
  reference_limit_source: 'upstream_not_documented',
  workflows: Object.entries(workflows).map(workflowEntry),
};

/**
 * Spread both into the video model and into its limits, so the two places say the same.
 */
const everyInput = { supports_image_input: true, supports_video_input: true, supports_audio_input: true };
/**
 * The paths are taken from the picture model, so both kinds use the same endpoints. Lengths are
 * given twice and must agree: twelve values counted from 4 give 4 to 15, the same range as in
 * field_schema and limits. The one workflow carries no input_schema, so checkBody finds nothing to
 * hold a video body to.
 */
const video = {
  model: 'video_minimax_h3',
  model_id: 'video_minimax_h3',
  display_name: 'MiniMax H3',
  category: 'video_generation',
  available: true,
  disabled_reason: null,
  submit_path: image.submit_path,
  quote_path: image.quote_path,
  query_path_template: image.query_path_template,
  ...everyInput,
  required_fields: ['prompt'],
  optional_fields: [
    'resolution',
    'output_count',
    'duration',
    'ratio',
    'image_refs',
    'video_refs',
    'audio_refs',
  ],
  field_schema: {
    prompt: TEXT,
    resolution: { type: 'enum', default: '2K' },
    output_count: { type: 'integer', default: 1, enum: [1] },
    duration: { type: 'integer', default: 5, minimum: 4, maximum: 15 },
    ratio: { type: 'enum', default: 'adaptive' },
    image_refs: references('array<object>', 'first_frame', 'last_frame', 'reference_image'),
    video_refs: references('array<object>', 'reference_video'),
    audio_refs: references('array<object>', 'reference_audio'),
  },
  enum_options: {
    duration: Array.from({ length: 12 }, (_, index) => index + 4),
    resolution: ['768P', '2K'],
    ratio: ['adaptive', '21:9', '16:9', '4:3', '1:1', '3:4', '9:16'],
  },
  limits: {
    ...everyInput,
    max_first_frame: 1,
    max_last_frame: 1,
    max_reference_images: 9,
    max_reference_videos: 3,
    max_reference_audios: 3,
    max_video_count: 3,
    max_audio_count: 3,
    duration_seconds: { min: 4, max: 15, integer: true },
    points_per_second: '1.00',
    mutually_exclusive_groups: [
      ['first_frame', 'last_frame'],
      ['reference_image', 'reference_video', 'reference_audio'],
    ],
  },
  workspace: 'video',
  workflows: [{ id: 'video', workspace: 'video', available: true, disabled_reason: null }],
};

/**
 * Resolved against this module and not the working directory, so the document lands beside the
 * script from wherever it is started.
 */
const file = new URL('generation-v2.json', import.meta.url);
// Replaces the whole document. The picture model has to stay first, because workflowModelSizes
// reads its sizes from models[0]. The indent of one space puts each value on its own line, which
// keeps changes readable in a diff.
writeFileSync(
  file,
  `${JSON.stringify({ success: true, contract_version: 2, models: [image, video] }, null, 1)}\n`,
);
