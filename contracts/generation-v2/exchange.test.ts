/*
 * Drives each sample request through the whole exchange, from the capability document to a
 * restored receipt, against a small service held in memory. The service checks every body it
 * receives against the schemas of that document before it answers. The test first quotes each
 * picture size on offer, then submits one body, polls until the task is terminal and stores the
 * receipt. Submit and query share the service's task map, so a path can be queried only after the
 * submit that created it.
 */
import Ajv from 'ajv';
import { describe, expect, test } from 'vitest';
import { readCapabilities } from '../../service/capabilities/readCapabilities';
import { assertGenerationV2Capabilities } from './assertGenerationV2Capabilities';
import { buildGenerationV2Body, serializeGenerationV2Body } from './buildGenerationV2Body';
import { generationV2ImageResolutionOptions, requireGenerationV2ImageSelection } from './capabilityOptions';
import {
  assertGenerationV2Quote,
  assertGenerationV2Task,
  assertGenerationV2TerminalReceipt,
  buildGenerationV2TerminalReceipt,
  generationV2QueryPath,
  generationV2TerminalReceiptHasResults,
} from './taskReceipts';

/**
 * One asset is named by id and the next by address, so the samples cover both forms of source.
 */
const product = { asset_id: 'asset-product' };
const photo = { url: 'https://files.example.com/photo.png' };
/**
 * Two rows by two columns make four tiles, so display_output_count must be 4. The product_main and
 * buyer_show samples share this grid.
 */
const fourTiles = {
  slice_rows: 2,
  slice_cols: 2,
  display_output_count: 4,
  client_result_flow: 'collage_then_client_slice',
  tile_ratio: '3:4',
  tile_aspect_ratio: '3:4',
};
/**
 * The index is a parameter so that a sample can list its items out of order, as the analysis set
 * does with 2 before 1.
 */
const setItem = (index: number, references: string[]) => ({
  index,
  image_type: '场景图',
  ratio: '3:4',
  references,
  prompt: '清晨的厨房',
  negative_prompt: '',
});

/** What a page puts into its request, beside market, request id and picture size. */
const workflows = [
  { id: 'poster', fields: { workspace: 'poster', prompt: '春日海报', urls: photo.url } },
  {
    id: 'multi_image',
    fields: {
      workspace: 'multi_image',
      task_type: 'multi_image',
      prompt: '四种角度',
      output_count: 4,
      image_refs: [{ role: 'reference_image', ...product }],
    },
  },
  {
    id: 'product_main',
    fields: { workspace: 'product_main', prompt: '2×2 母图', image_refs: [], params: fourTiles },
  },
  {
    id: 'detail',
    fields: {
      workspace: 'detail',
      task_type: 'detail_collage',
      prompt: '详情母图',
      params: { slice_rows: 3, slice_cols: 3, display_output_count: 9 },
    },
  },
  { id: 'white_bg', fields: { workspace: 'white_bg', prompt: '白底图', urls: [photo.url] } },
  {
    id: 'hot_clone_image',
    fields: {
      workspace: 'poster',
      task_type: 'hot_clone_image',
      reference_roles: { hot_reference: [photo], own_product: [product] },
      user_requirements: ' 保留构图 ',
    },
  },
  {
    id: 'sku_image',
    fields: {
      workspace: 'image',
      task_type: 'sku_image',
      prompt: '',
      sku_quantity: 3,
      product_image_ref: product,
      selling_points: ['轻便', '防水'],
    },
  },
  {
    id: 'ecommerce_set',
    fields: {
      workspace: 'multi_image',
      task_type: 'ecommerce_set',
      output_count: 2,
      analysis_id: 'analysis-1',
      mode: 'main_image_set',
      items: [setItem(2, []), setItem(1, ['@图片1'])],
    },
  },
  {
    id: 'ecommerce_set',
    fields: {
      workspace: 'multi_image',
      task_type: 'ecommerce_set',
      output_count: 2,
      input_mode: 'manual',
      assets: [
        { ...product, role: 'product', token: '@图片1' },
        { ...photo, role: 'scene', token: '@图片2' },
      ],
      mode: 'detail_page_set',
      items: [setItem(1, ['@图片1', '@图片2']), setItem(2, ['@图片1'])],
    },
  },
  {
    id: 'buyer_show',
    fields: {
      workspace: 'buyer_show',
      task_type: 'buyer_show',
      prompt: '买家秀母图',
      reference_roles: { product: [product], buyer_reference: [photo] },
      params: fourTiles,
    },
  },
];

/** The service's side of the contract, validated against the published schemas. */
function aService() {
  // Without strict mode, Ajv tolerates schema keywords it does not know instead of throwing on
  // them.
  const ajv = new Ajv({ strict: false });
  // Keyed by query path, because the path is all that a query brings. The counter decides when a
  // task is finished.
  const tasks = new Map<string, { queries: number; reply: Record<string, unknown> }>();
  const read = (text: string) => {
    // The revision travels in the text beside the body fields. It is taken out here to be checked
    // by itself, and the schema sees only the rest.
    const { required_model_revision: revision, ...body } = JSON.parse(text);
    expect(revision).toBe(2);
    // Maps a body to its workflow id: detail_collage becomes detail, another task type stands for
    // itself, and a poster body without a task falls back to its workspace.
    const task = body.task_type === 'detail_collage' ? 'detail' : body.task_type || body.workspace;
    const workflow = readCapabilities().models[0]?.workflows.find((entry) => entry.id === task);
    // A manual set carries assets instead of an analysis id, so it is held to a schema of its own.
    const schema = body.input_mode === 'manual' ? workflow?.manual_input_schema : workflow?.input_schema;
    const fits: boolean = ajv.validate(schema as object, body);
    if (!fits) throw new Error(ajv.errorsText());
    return body;
  };
  return {
    quote(text: string) {
      // The reply repeats the model, count and canvas of the body it was asked about. Its
      // fingerprint is two hex digits repeated 32 times, which gives the 64 characters of a quote
      // fingerprint.
      const { model, output_count, resolution, aspect_ratio, aspectRatio } = read(text);
      return {
        success: true,
        model_id: model,
        output_count,
        estimated_points: '1.50',
        quote_fingerprint: '0f'.repeat(32),
        currency: 'points',
        price_source: 'server',
        normalized_parameters: { aspectRatio, resolution, aspect_ratio },
      };
    },
    submit(text: string) {
      const { model, client_request_id, output_count } = read(text);
      // The id request-1 gives the task id v2_request-1. The path built from it has to equal the
      // one from generationV2QueryPath, or the query finds no task.
      const task_id = `v2_${client_request_id}`;
      const query_path = `/client/generation-v2/tasks/${task_id}`;
      const reply = { success: true, model_id: model, client_request_id, task_id, query_path, output_count };
      // The stored part leaves out the status, which each query adds for its own moment.
      tasks.set(query_path, { queries: 0, reply });
      return { ...reply, status: 'submitted', terminal: false, data: { status: 0 } };
    },
    query(path: string) {
      const task = tasks.get(path);
      if (!task) throw new Error(`No task at ${path}`);
      task.queries += 1;
      // The counter was raised just before, so queries one and two report running and the third
      // completes.
      if (task.queries < 3) return { ...task.reply, status: 'running', terminal: false, data: { status: 1 } };
      // An output count of 4 gives indexes 0 to 3. The result addresses are read from these same
      // entries, so both lists agree in length and order.
      const outputs = Array.from({ length: Number(task.reply.output_count) }, (_, index) => ({
        index,
        status: 'completed',
        result_url: `https://files.example.com/${index}.png`,
      }));
      return {
        ...task.reply,
        status: 'completed',
        terminal: true,
        charged_points: '1.50',
        partial_success: false,
        data: { status: 2, result_urls: outputs.map((output) => output.result_url), outputs },
      };
    },
  };
}

describe('from the capability document to a stored receipt', () => {
  test.each(workflows)('$id, $fields.input_mode', ({ id, fields }) => {
    const capabilities = assertGenerationV2Capabilities(readCapabilities());
    const service = aService();
    for (const option of generationV2ImageResolutionOptions(capabilities, id)) {
      expect(option.disabled).toBe(false);
      for (const [ratio, size] of Object.entries(option.aspectRatioSizes)) {
        // The fields are spread last and would win over the values above, but no sample sets a
        // ratio, size or tier, so the looped canvas is what gets quoted.
        const payload = {
          model: 'image_gpt_2_5',
          business_mode: 'cross',
          client_request_id: 'request-1',
          aspect_ratio: ratio,
          aspectRatio: size,
          resolution: option.value,
          ...fields,
        };
        const body = buildGenerationV2Body(payload, 'quote');
        requireGenerationV2ImageSelection(capabilities, id, body);
        assertGenerationV2Quote(service.quote(serializeGenerationV2Body(body)), body);
      }
    }

    // This payload names no tier, ratio or size, so the submitted body relies on the defaults. It
    // also switches the market to domestic, since the quotes used cross.
    const body = buildGenerationV2Body({
      model: 'image_gpt_2_5',
      business_mode: 'domestic',
      client_request_id: 'request-1',
      ...fields,
    });
    // No task id is known yet, hence the undefined; the request id is what ties the reply to this
    // submit. While polling, the task id takes over that part.
    let task = assertGenerationV2Task(
      service.submit(serializeGenerationV2Body(body)),
      undefined,
      body.model,
      'request-1',
    );
    const queries = [];
    while (!task.terminal) {
      task = assertGenerationV2Task(
        service.query(generationV2QueryPath(task.task_id)),
        task.task_id,
        body.model,
      );
      queries.push(task.status);
    }
    // The submitted status is not in the list, because only replies to queries are recorded.
    expect(queries).toEqual(['running', 'running', 'completed']);

    const receipt = buildGenerationV2TerminalReceipt(task, body, task.task_id);
    // Comparing texts is stricter than comparing objects: a lost field, a changed value or another
    // key order after restoring would all show.
    const stored = JSON.stringify(receipt);
    const restored = assertGenerationV2TerminalReceipt(JSON.parse(stored), body, task.task_id);
    expect(JSON.stringify(restored)).toBe(stored);
    expect(generationV2TerminalReceiptHasResults(restored)).toBe(true);
    // Results count generated pictures, not tiles: a 2×2 collage is one result.
    expect(restored.data.result_urls).toHaveLength(body.output_count);
  });
});
