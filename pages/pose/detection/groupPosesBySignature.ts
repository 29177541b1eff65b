import { type PoseSignature, poseSignaturesSimilar } from './poseSignature';

export interface OutfitPoseGroup {
  group: string;
  status: 'detected' | 'manual' | 'unrecognized';
  message?: string;
}

/** By photo id. */
export type OutfitPoseGroups = Readonly<Record<string, OutfitPoseGroup>>;

/** Gives photos with similar poses the same group name. Manual groups stay, and detected names are kept where free. */
export function groupPosesBySignature(
  photos: readonly { id: string }[],
  signatures: ReadonlyMap<string, PoseSignature | null>,
  groups: OutfitPoseGroups,
): OutfitPoseGroups {
  const next = { ...groups };
  const usedNames = new Set<string>();
  const anchors: { name: string; signature: PoseSignature | null | undefined }[] = [];
  const addAnchor = (name: string, id: string) => {
    usedNames.add(name);
    anchors.push({ name, signature: signatures.get(id) });
    return name;
  };
  const freeName = (previous: OutfitPoseGroup | undefined) => {
    if (previous?.status === 'detected' && previous.group && !usedNames.has(previous.group))
      return previous.group;
    let number = 1;
    while (usedNames.has(`姿势 ${number}`)) number += 1;
    return `姿势 ${number}`;
  };

  for (const { id } of photos) if (groups[id]?.status === 'manual') addAnchor(groups[id].group, id);
  for (const { id } of photos) {
    if (groups[id]?.status === 'manual') continue;
    const signature = signatures.get(id);
    if (!signature) {
      next[id] = { group: '', status: 'unrecognized', message: '姿势未可靠识别，可手动分组' };
      continue;
    }
    const similar = anchors.find((anchor) => poseSignaturesSimilar(anchor.signature, signature));
    next[id] = { group: similar?.name ?? addAnchor(freeName(groups[id]), id), status: 'detected' };
  }
  return next;
}
