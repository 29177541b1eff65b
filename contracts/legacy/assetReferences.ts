/*
 * Reduces what callers say about uploaded material to the references a request may carry. The
 * normalizers share one pattern: read a field under several spellings, drop the entry if its role
 * or references won't do, and write the rest under one spelling without empty fields.
 * `buildHelpWriteBody` applies one of them to four lists and merges the result into the request
 * body. `assertUploadedVideoMaterials` works differently: it changes nothing, walks a whole video
 * request and throws at the first bad reference.
 */
import { UserRefusal } from '../errors/customerMessage';
import { hasBlankOrBackslash, hasHttpScheme, hasLogin, parseWebAddress } from '../values/addresses';
import { contentFieldText, recordText, textList } from '../values/fieldText';
import { looksLikeLocalReference } from '../values/localReferences';
import { asPlainObject, isPlainObject, type PlainRecord, recordsIn } from '../values/records';
import { filledFields } from './filledFields';
import { FORBIDDEN_FIELDS, fieldNameKey, RAW_REFERENCE_KEYS } from './forbiddenFields';

// What a request says about uploaded material. Only ids of the service and web addresses leave the client; an
// entry that can't be named so is left out.

const hasKeyOf = (entry: PlainRecord, ...names: ReadonlySet<string>[]): boolean =>
  Object.keys(entry).some((key) => names.some((set) => set.has(key)));

/**
 * At least one of `asset_id`, `image_id` and `url` is present, since an entry without them is
 * dropped.
 */
export interface ImageRef {
  /** The mark in the prompt that stands for this picture. */
  placeholder: string;
  id?: string;
  url?: string;
  fileName?: string;
  label?: string;
  insertedToken?: string;
  asset_id?: string;
  image_id?: string;
  role: string;
}

/** The reference pictures of a legacy image or video request. */
export function normalizeImageRefs(value: unknown): ImageRef[] {
  return recordsIn(value).flatMap((entry) => {
    const label = recordText(entry, ['label', 'placeholder']);
    const placeholder = recordText(entry, ['placeholder', 'label']);
    const role = recordText(entry, ['role']);
    const assetId = recordText(entry, ['asset_id', 'assetId']);
    const imageId = recordText(entry, ['image_id', 'imageId']);
    const url = recordText(entry, ['url', 'image_url', 'imageUrl']);
    // The first of the three that is filled decides alone: a local asset id drops the entry even
    // when a web address stands beside it.
    const reference = assetId || imageId || url;
    if (!placeholder || !role || !reference || looksLikeLocalReference(reference)) return [];
    // An uploaded picture may also have a local preview address, which is not sent.
    const unlessLocal = (text: string) => (looksLikeLocalReference(text) ? '' : text);
    // `asset_id` needs no local check here: when filled, it is the reference that was tested
    // above.
    const named = filledFields({
      id: unlessLocal(recordText(entry, ['id'])),
      url: unlessLocal(url),
      fileName: unlessLocal(recordText(entry, ['fileName', 'file_name'])),
      label,
      insertedToken: recordText(entry, ['insertedToken', 'inserted_token']),
      asset_id: assetId,
      image_id: unlessLocal(imageId),
    });
    // The placeholder goes first and the role last; the order of keys is part of the expected
    // output.
    return [{ placeholder, ...named, role }];
  });
}

const ANALYSIS_IMAGE_ROLES = [
  'product_image',
  'model_reference',
  'scene_reference',
  'style_reference',
  'first_frame',
  'action_reference',
  'replace_target',
  'replace_source',
];
const ANALYSIS_VIDEO_ROLES = [
  'reference_video',
  'model_video',
  'product_demo_video',
  'scene_video',
  'competitor_video',
];

/**
 * `idNames` holds two spellings of the second id; both are read, and the first is the one written.
 */
function normalizeAnalysisRefs(value: unknown, roles: string[], idNames: [string, string]): PlainRecord[] {
  return recordsIn(value).flatMap((entry) => {
    const role = recordText(entry, ['role']);
    const ids = [recordText(entry, ['asset_id', 'assetId']), recordText(entry, idNames)];
    const isAddress = (id: string) => /^https?:/i.test(id) || looksLikeLocalReference(id);
    // The mere presence of a raw reference key drops the entry, even when its value is empty.
    if (hasKeyOf(entry, RAW_REFERENCE_KEYS) || !roles.includes(role)) return [];
    // One id is enough, but each one given must be an id: an address in either place drops the
    // entry, however sound the other is.
    if (!ids.some(Boolean) || ids.some(isAddress)) return [];
    const placeholder = recordText(entry, ['placeholder']);
    return [filledFields({ placeholder, asset_id: ids[0], [idNames[0]]: ids[1], role })];
  });
}

/** Pictures for the service to analyse when it writes a script. */
export const normalizeAnalysisImageRefs = (value: unknown): PlainRecord[] =>
  normalizeAnalysisRefs(value, ANALYSIS_IMAGE_ROLES, ['image_id', 'imageId']);

export const normalizeAnalysisVideoRefs = (value: unknown): PlainRecord[] =>
  normalizeAnalysisRefs(value, ANALYSIS_VIDEO_ROLES, ['video_id', 'videoId']);

/** Material of any kind for the assistant that writes texts and scripts. */
export function normalizeHelpWriteAssets(value: unknown): PlainRecord[] {
  return recordsIn(value).flatMap((entry) => {
    const role = recordText(entry, ['role']);
    const ids = {
      asset_id: recordText(entry, ['asset_id', 'assetId']),
      image_id: recordText(entry, ['image_id', 'imageId']),
      video_id: recordText(entry, ['video_id', 'videoId']),
      audio_id: recordText(entry, ['audio_id', 'audioId']),
    };
    const assetUrl = recordText(entry, ['asset_url', 'assetUrl']);
    // A preview address only means that the page shows the material: it is left out, the entry stays.
    const isFileOrInline = looksLikeLocalReference(assetUrl) && !/^(?:blob|orvx-local):/i.test(assetUrl);
    // A file path or inline data in `asset_url` drops the entry even when a sound id is given.
    const isRaw = hasKeyOf(entry, FORBIDDEN_FIELDS, RAW_REFERENCE_KEYS) || isFileOrInline;
    if (
      !role ||
      isRaw ||
      Object.values(ids).some(looksLikeLocalReference) ||
      /^https?:/i.test(ids.asset_id)
    ) {
      return [];
    }
    // An address that is neither local nor http(s), such as an ftp one, vanishes here. The entry
    // survives if an id remains and is dropped if nothing does.
    const references = filledFields({ ...ids, asset_url: hasHttpScheme(assetUrl) ? assetUrl : '' });
    if (Object.keys(references).length === 0) return [];
    // The first spelling that is not null wins, even if its value is then no finite number and no
    // duration is sent.
    const duration = entry.duration_seconds ?? entry.durationSeconds ?? entry.duration;
    return [
      filledFields({
        role,
        placeholder: recordText(entry, ['placeholder']),
        ...references,
        asset_type: recordText(entry, ['asset_type', 'assetType', 'type', 'kind']),
        display_name: recordText(entry, ['display_name', 'displayName', 'fileName', 'file_name']),
        mime_type: recordText(entry, ['mime_type', 'mimeType']),
        duration_seconds: Number.isFinite(duration) ? duration : undefined,
      }),
    ];
  });
}

interface HelpWriteRefs {
  assets?: unknown;
  imageRefs?: unknown;
  videoRefs?: unknown;
  audioRefs?: unknown;
}

/**
 * Fields not named in the destructuring pass through as they are; the named ones are rebuilt or,
 * like `options`, serve only as input.
 */
export function buildHelpWriteBody(body: PlainRecord, refs: HelpWriteRefs): PlainRecord {
  const { text_requirement, text, text_ideas, options, need_video_breakdown, need_audio_analysis, ...rest } =
    body;
  const wishes = asPlainObject(options);
  // A `text_ideas` list wins even when it is empty, and the single texts are then ignored.
  // Otherwise `text_requirement` comes before `text`.
  const ideas = Array.isArray(text_ideas)
    ? textList(text_ideas)
    : [contentFieldText(text_requirement) || contentFieldText(text)];
  const lists = [refs.assets, refs.imageRefs, refs.videoRefs, refs.audioRefs];
  return {
    ...rest,
    ...filledFields({
      text_ideas: ideas.filter(Boolean),
      assets: lists.flatMap(normalizeHelpWriteAssets),
      // Each analysis costs points, so only the requested ones are sent.
      need_video_breakdown: (need_video_breakdown ?? wishes.analyze_reference_video) ? true : undefined,
      need_audio_analysis: (need_audio_analysis ?? wishes.analyze_audio) ? true : undefined,
    }),
  };
}

/**
 * Tested against the name as `fieldNameKey` gives it, where `first_frame_url` begins with
 * `firstframe`. The match is anchored at the start, so `prompt` and `duration` stay free text.
 */
const MATERIAL_FIELD = /^(?:firstframe|lastframe|image|video|audio|reference|url)/;

/** Refuses a video request that would send a local path, inline data, or an address with a login in it. */
export function assertUploadedVideoMaterials(value: unknown, isMaterial = false): void {
  if (Array.isArray(value)) {
    for (const entry of value) assertUploadedVideoMaterials(entry, isMaterial);
  } else if (isPlainObject(value)) {
    for (const [name, entry] of Object.entries(value)) {
      // Once a name marks material, the flag holds for everything below it: in `{ reference: {
      // any: { depth: text } } }` the text is checked although `depth` matches nothing.
      assertUploadedVideoMaterials(entry, isMaterial || MATERIAL_FIELD.test(fieldNameKey(name)));
    }
  } else if (isMaterial && typeof value === 'string') {
    assertUploadedMaterial(value);
  }
}

function assertUploadedMaterial(text: string): void {
  const reference = text.trim();
  // A leading slash is tested separately, so that a path such as `/home/me/1.png` is refused too.
  if (looksLikeLocalReference(reference) || reference.startsWith('/')) {
    throw new UserRefusal('视频素材必须先上传并使用服务端引用，不能提交本地路径或内联数据');
  }
  // Text without an http(s) scheme, such as an id of the service, is done here; the rest concerns
  // web addresses.
  if (!/^https?:/i.test(reference)) return;
  const url = parseWebAddress(text);
  // The untrimmed text is tested, as that is what the request would send.
  if (!url || hasLogin(url) || hasBlankOrBackslash(text)) {
    throw new UserRefusal('视频素材地址不能包含凭证或非法字符');
  }
}
