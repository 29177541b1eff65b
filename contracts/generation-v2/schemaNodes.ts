/** The pieces that the published schemas are made of. Each call gives a new record. */
export type SchemaNode = Record<string, unknown>;

export const text = (): SchemaNode => ({ type: 'string' });
export const filledText = (): SchemaNode => ({ type: 'string', minLength: 1 });
export const nullableText = (): SchemaNode => ({ type: ['string', 'null'] });
/** Only blanks pass: these requests carry no prompt of their own. */
export const blankText = (): SchemaNode => ({ type: ['string', 'null'], pattern: '^\\s*$' });
export const linkText = (): SchemaNode => ({ type: 'string', pattern: '^https?://' });
export const imageToken = (): SchemaNode => ({ type: 'string', pattern: '^@图片[1-9]$' });

export const wholeNumber = (minimum: number, maximum: number): SchemaNode => ({
  type: 'integer',
  minimum,
  maximum,
});

export const closedRecord = (properties: SchemaNode, more: SchemaNode = {}): SchemaNode => ({
  type: 'object',
  additionalProperties: false,
  properties,
  ...more,
});

export const listOf = (items: SchemaNode, minItems: number, maxItems: number): SchemaNode => ({
  type: 'array',
  minItems,
  maxItems,
  items,
});

export const textOrList = (): SchemaNode => ({ oneOf: [text(), { type: 'array', items: text() }] });

/** Either an asset id or an address, never both. */
export const oneSource = (): SchemaNode[] => [
  { required: ['asset_id'], not: { required: ['url'] } },
  { required: ['url'], not: { required: ['asset_id'] } },
];

export const asset = (): SchemaNode =>
  closedRecord(
    { asset_id: filledText(), url: linkText() },
    { oneOf: [{ required: ['asset_id'] }, { required: ['url'] }] },
  );

/** A list of uploaded assets, each tagged with one of these roles. */
export const referenceSchema = (roles: readonly string[]): SchemaNode => ({
  type: 'array<object>',
  default: [],
  items: closedRecord(
    { role: { type: 'string', enum: [...roles] }, asset_id: text(), url: text() },
    { oneOf: oneSource() },
  ),
});
