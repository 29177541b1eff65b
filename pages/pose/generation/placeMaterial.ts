/*
 * Adds chosen images to a draft as its model, background, garments or extra references, and
 * refuses a result beyond the limits. Each step returns a draft instead of changing the one it
 * got, so a refusal leaves the caller's draft intact. Files still to be imported are tried out on
 * the same path, so both ways share these limits.
 */
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { assertImageFiles } from '../imageMaterials';
import {
  layoutOf,
  MAX_POSE_REFERENCES,
  type NamedAsset,
  type PoseGenerationDraft,
} from './poseGenerationDraft';

export type MaterialKind = 'model' | 'garment' | 'background' | 'extra';

function withMaterial(draft: PoseGenerationDraft, kind: MaterialKind, item: NamedAsset): PoseGenerationDraft {
  if (kind === 'garment') {
    const isKnown = draft.garments.some(({ assetId }) => assetId === item.assetId);
    return isKnown ? draft : { ...draft, garments: [...draft.garments, { ...item, count: 1 }] };
  }
  if (kind !== 'extra') return { ...draft, [kind]: item };
  // Starts from the layout in effect, so the first extra added to a draft without a stored layout
  // stores the default slots along with it.
  const [layout, key] = [layoutOf(draft), `extra:${item.assetId}`];
  if (layout.some((slot) => slot.key === key)) return draft;
  return {
    ...draft,
    settings: { ...draft.settings, referenceLayout: [...layout, { key, name: item.name, usage: '' }] },
  };
}

export function placeMaterial(
  draft: PoseGenerationDraft,
  kind: MaterialKind,
  items: readonly NamedAsset[],
): PoseGenerationDraft {
  if ((kind === 'model' || kind === 'background') && items.length !== 1)
    throw new UserRefusal('请选择一张图片');
  // Items are added one after another, so the same image twice in one choice is also added once.
  const next = items.reduce((each, item) => withMaterial(each, kind, item), draft);
  if (next.garments.length > 100) throw new UserRefusal('服装最多添加 100 张');
  if (layoutOf(next).length > MAX_POSE_REFERENCES)
    throw new UserRefusal(`每张成图最多使用 ${MAX_POSE_REFERENCES} 张参考图，请减少补充参考图`);
  return next;
}

/** Refuses the files as a whole, before any of them is copied into the library. */
export function assertImportable(
  draft: PoseGenerationDraft,
  kind: MaterialKind,
  files: readonly File[],
): void {
  // Counts the files before any duplicates are known: 98 garments and 3 files are refused.
  if (kind === 'garment' && (files.length === 0 || files.length + draft.garments.length > 100))
    throw new UserRefusal('服装可添加 1–100 张');
  // A trial whose result is dropped. The ids only have to differ from each other, so that no file
  // passes for a duplicate.
  placeMaterial(
    draft,
    kind,
    files.map(({ name }, index) => ({ assetId: `file-${index}`, name })),
  );
  assertImageFiles(files);
}
