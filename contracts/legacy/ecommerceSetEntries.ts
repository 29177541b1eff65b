/*
 * Reads the loosely typed lists of an image-set request into entries with fixed fields. Each
 * normalizer builds new objects from named fields, several of them under snake case and camel case
 * names, so unknown keys are not carried over. Mentions are resolved against assets that are
 * already normalized, so assets must come first. The index check belongs after the item
 * normalizers, because it is what turns a dropped item into a refusal.
 */
import { UserRefusal } from '../errors/customerMessage';
import { hasHttpScheme } from '../values/addresses';
import { recordText, textList } from '../values/fieldText';
import { looksLikeLocalReference } from '../values/localReferences';
import { type PlainRecord, recordsIn } from '../values/records';
import { isUsableItemPrompt } from './ecommerceSetPrompts';
import { filledFields } from './filledFields';
import { FORBIDDEN_FIELDS } from './forbiddenFields';

// The lists in the requests of an image set. Invalid entries are dropped; callers check the count afterwards.

export interface EcommerceSetAsset {
  token: string;
  /**
   * At least one of the two ids is present; an empty one is left out.
   */
  asset_id?: string;
  image_id?: string;
  url: string;
  role: string;
  /**
   * Equals `url` when the entry names no preview.
   */
  preview_url: string;
}

export interface EcommerceSetTargetItem {
  /**
   * Counted from 1, not 0.
   */
  index: number;
  image_type: string;
  ratio: string;
  references: string[];
  target_goal: string;
  prompt_instruction: string;
}

export interface EcommerceSetItem {
  index: number;
  image_type: string;
  ratio: string;
  references: string[];
  /**
   * The text after `sentPrompt`, which may differ from what the page passed.
   */
  prompt: string;
  negative_prompt: string;
}

/**
 * The order counts too: for 3 pictures, 1, 2, 3 passes, while 1, 3, 2 and 1, 1, 2 are refused.
 */
export function assertEcommerceItemIndexes(items: { index: number }[], count: number): void {
  if (items.length !== count || items.some((item, position) => item.index !== position + 1)) {
    throw new UserRefusal('套图图片索引必须从 1 连续对应所选数量');
  }
}

/**
 * `token` is itself a forbidden name, so callers whose entries carry an image mark must allow it,
 * or they would lose every valid entry.
 */
const hasForbiddenKey = (entry: PlainRecord, ...allowed: string[]): boolean =>
  Object.keys(entry).some((key) => FORBIDDEN_FIELDS.has(key) && !allowed.includes(key));

/**
 * "3" gives 3 and 2.5 gives 3, while 0, negative numbers and unreadable values give 1. A second
 * item without an index thus repeats 1 and fails the index check.
 */
const indexOf = (entry: PlainRecord): number => Math.max(1, Math.round(Number(entry.index)) || 1);

const referencesOf = (entry: PlainRecord): string[] =>
  textList(entry.references).filter((token) => /^@图片\d+$/.test(token));

export function normalizeEcommerceSetAssets(value: unknown): EcommerceSetAsset[] {
  return recordsIn(value).flatMap((entry) => {
    const token = recordText(entry, ['token']);
    const ids = {
      asset_id: recordText(entry, ['asset_id', 'assetId', 'id']),
      image_id: recordText(entry, ['image_id', 'imageId']),
    };
    const url = recordText(entry, ['url', 'asset_url', 'assetUrl']);
    const previewNames = ['preview_url', 'previewUrl', 'thumbnail_url', 'thumbnailUrl'];
    const previewUrl = recordText(entry, previewNames, url);
    const role = recordText(entry, ['role']);
    // One id is enough, but a local reference in either drops the picture, and both addresses must
    // be web addresses.
    const isUploaded =
      (ids.asset_id || ids.image_id) &&
      !Object.values(ids).some(looksLikeLocalReference) &&
      [url, previewUrl].every(hasHttpScheme);
    // Returning an empty array makes `flatMap` leave the entry out.
    if (hasForbiddenKey(entry, 'token') || !/^@图片[1-9]$/.test(token) || !role || !isUploaded) return [];
    return [{ token, ...filledFields(ids), url, role, preview_url: previewUrl }];
  });
}

/** Where the user's notes name a picture. */
export function normalizeEcommerceSetMentions(value: unknown, assets: EcommerceSetAsset[]): PlainRecord[] {
  return recordsIn(value).flatMap((entry) => {
    // If two assets share a mark, the later one wins. A mention of a dropped asset finds nothing
    // and is dropped too.
    const asset = assets.findLast(({ token }) => token === recordText(entry, ['token']));
    if (!asset || hasForbiddenKey(entry, 'token')) return [];
    const { token, ...named } = asset;
    return [{ token, label: recordText(entry, ['label'], token.slice(1)), ...named }];
  });
}

/**
 * Image type and ratio are required; the goal and the instruction may be empty.
 */
export function normalizeEcommerceSetTargetItems(value: unknown): EcommerceSetTargetItem[] {
  return recordsIn(value)
    .map((entry) => ({
      index: indexOf(entry),
      image_type: recordText(entry, ['image_type', 'imageType']),
      ratio: recordText(entry, ['ratio']),
      references: referencesOf(entry),
      target_goal: recordText(entry, ['target_goal', 'targetGoal']),
      prompt_instruction: recordText(entry, ['prompt_instruction', 'promptInstruction']),
    }))
    .filter((item) => item.image_type && item.ratio);
}

/**
 * `sentPrompt` runs before the last filter, so an item is judged by the text that will be sent. A
 * prompt "3:4竖版" that is stripped to nothing drops its item.
 */
export function normalizeEcommerceSetItems(
  value: unknown,
  sentPrompt: (prompt: string) => string,
): EcommerceSetItem[] {
  return recordsIn(value)
    .filter((entry) => !hasForbiddenKey(entry))
    .map((entry) => ({
      index: indexOf(entry),
      image_type: recordText(entry, ['image_type', 'imageType']),
      ratio: recordText(entry, ['ratio']),
      references: referencesOf(entry),
      prompt: sentPrompt(recordText(entry, ['prompt'])),
      negative_prompt: recordText(entry, ['negative_prompt', 'negativePrompt']),
    }))
    .filter((item) => item.image_type && item.ratio && isUsableItemPrompt(item.prompt));
}
