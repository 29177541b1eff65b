import { type BusinessMode, clientBusinessMode } from '../../../contracts/values/businessMode';
import { recordText, textList } from '../../../contracts/values/fieldText';
import { asPlainObject } from '../../../contracts/values/records';
import { isoNow } from '../../base/isoNow';
import type { FieldTexts } from '../../forms/formDrafts';
import { normalizeTemplatePayload, templatePayloadHasContent } from './templatePayload';

/** A named set of form values that belongs to an account. */
export type SavedTemplate = {
  /** The service's id; equal to `clientTemplateId` until the service has created the template. */
  id: string;
  clientTemplateId: string;
  name: string;
  businessMode: BusinessMode;
  /** "main", "detail", "video", "buyer_show" or "hot_clone". */
  group: string;
  /** Label of the workspace it was saved from. */
  workspace: string;
  createdAt: string;
  updatedAt: string;
  /** Set only on received records, which are then dropped. */
  deletedAt?: string;
  /** Absent until the service has created the template. */
  revision?: number;
  /**
   * Set while this computer has texts that the service lacks: for each of `templateTexts`, what was written over here
   * since the service's last copy. The service may have any of it: an edit can arrive without a reply.
   */
  unsent?: string[][];
  payload: FieldTexts;
  assetScope: string[];
  assetUrls: Record<'product' | 'scene' | 'model', string[]>;
  protectedTemplate: boolean;
};

export type TemplateIds = Partial<Pick<SavedTemplate, 'id' | 'clientTemplateId'>>;

export const sameTemplateIdentity = (a: TemplateIds, b: TemplateIds): boolean =>
  Boolean((b.id && b.id === a.id) || (b.clientTemplateId && b.clientTemplateId === a.clientTemplateId));

/** Whether the service has it. It may list a template by one id only, and then the revision tells. */
export const isInCloud = ({ id, clientTemplateId, revision }: TemplateIds & { revision?: number }): boolean =>
  id !== clientTemplateId || revision !== undefined;

export function readRevision(value: unknown): number | undefined {
  const revision = Number(value ?? Number.NaN);
  return Number.isFinite(revision) ? revision : undefined;
}

function normalizeTemplateAssetUrls(value: unknown): SavedTemplate['assetUrls'] {
  const { product, scene, model } = asPlainObject(value);
  return { product: textList(product), scene: textList(scene), model: textList(model) };
}

const readUnsentTexts = (value: unknown): string[][] | undefined =>
  Array.isArray(value) ? value.map((texts) => (Array.isArray(texts) ? texts.map(String) : [])) : undefined;

/** Reads a stored, mirrored or received record. A record needs a name and at least one id. */
export function normalizeTemplateRecord(value: unknown): SavedTemplate | undefined {
  const fields = asPlainObject(value);
  const text = (...names: string[]) => recordText(fields, names);
  const clientTemplateId = text('clientTemplateId', 'client_template_id', 'id');
  const name = text('name');
  if (!name || !clientTemplateId) return undefined;
  const workspace = text('workspace') || '四图生成';
  return {
    id: text('id') || clientTemplateId,
    clientTemplateId,
    name,
    businessMode: workspace.includes('跨境')
      ? 'crossBorder'
      : clientBusinessMode(fields.businessMode ?? fields.business_mode),
    group: text('group') || 'main',
    workspace,
    createdAt: text('createdAt', 'created_at', 'updatedAt', 'updated_at') || isoNow(),
    updatedAt: text('updatedAt', 'updated_at', 'createdAt', 'created_at') || isoNow(),
    deletedAt: text('deletedAt', 'deleted_at') || undefined,
    revision: readRevision(fields.revision),
    unsent: readUnsentTexts(fields.unsent),
    payload: normalizeTemplatePayload(fields.payload),
    assetScope: textList(fields.assetScope ?? fields.asset_scope),
    assetUrls: normalizeTemplateAssetUrls(fields.assetUrls ?? fields.asset_urls),
    protectedTemplate: Boolean(fields.protectedTemplate ?? fields.protected_template),
  };
}

export const isNewerTemplate = (a: SavedTemplate, b: SavedTemplate): boolean => timeOf(a) > timeOf(b);

const timeOf = (template: SavedTemplate): number => Date.parse(template.updatedAt);

/** A tie goes to the later record. With an unreadable time, the earlier record stays. */
export const supersedes = (later: SavedTemplate, earlier: SavedTemplate): boolean =>
  timeOf(later) >= timeOf(earlier);

/** One live record for each id, newest first. */
export function normalizeTemplateRecords(values: readonly unknown[]): SavedTemplate[] {
  const byId = new Map<string, SavedTemplate>();
  for (const template of values.map(normalizeTemplateRecord)) {
    if (!template || template.deletedAt) continue;
    const earlier = byId.get(template.id);
    if (!earlier || supersedes(template, earlier)) byId.set(template.id, template);
  }
  return [...byId.values()].sort((a, b) => (timeOf(b) || 0) - (timeOf(a) || 0));
}

/** The service may withhold the payload of a protected template; that must not erase the copy held here. */
export const keepTemplatePayload = (template: SavedTemplate, other: SavedTemplate): SavedTemplate =>
  templatePayloadHasContent(template.payload) ? template : { ...template, payload: other.payload };
