import { useEffect, useMemo, useRef, useState } from 'react';
import {
  type ComposerImageRef,
  completeExternalReference,
  DEFAULT_REFERENCE_IMAGE_TYPES,
  pickedReferenceImage,
  relabelReferenceImages,
} from './ComposerImageRef';
import { moveItemById } from './moveItemById';

/** Reassigns the roles whenever a picture is added, moved or deleted. */
export type AssignImageRoles = (images: readonly ComposerImageRef[]) => readonly ComposerImageRef[];

export interface ReferenceImageSettings {
  /** The page's own list; without it the composer keeps one, and releases its addresses. */
  imagesValue: readonly ComposerImageRef[] | undefined;
  onImagesChange: ((images: ComposerImageRef[]) => void) | undefined;
  externalImageRefs: readonly Partial<ComposerImageRef>[];
  maxImages: number;
  acceptedImageTypes: readonly string[] | undefined;
  defaultImageRole: string;
  assignImageRoles: AssignImageRoles | undefined;
  /** Nothing can be added or deleted. */
  locked: boolean;
  /** Called when labels change, so the prompt's tokens can be rewritten. */
  onRelabel: (before: readonly ComposerImageRef[], after: readonly ComposerImageRef[]) => void;
}

/** The pictures of a composer: its own, which can be changed, and those that the page adds to them. */
export function useReferenceImages(settings: ReferenceImageSettings) {
  const { imagesValue, onImagesChange, externalImageRefs, maxImages, locked } = settings;
  const [kept, setKept] = useState<ComposerImageRef[]>([]);
  const [notice, setNotice] = useState('');
  const images = imagesValue ?? kept;
  const external = useMemo(() => externalImageRefs.map(completeExternalReference), [externalImageRefs]);
  const references = useMemo(() => [...images, ...external], [images, external]);

  const ownsImages = imagesValue === undefined;
  useEffect(() => {
    if (ownsImages) onImagesChange?.(kept);
  }, [ownsImages, kept, onImagesChange]);

  const made = useRef(new Set<string>());
  useEffect(() => {
    const addresses = made.current;
    return () => {
      for (const address of addresses) URL.revokeObjectURL(address);
    };
  }, []);

  const commit = (changed: readonly ComposerImageRef[]) => {
    const next = relabelReferenceImages(settings.assignImageRoles?.(changed) ?? changed);
    if (ownsImages) setKept(next);
    else onImagesChange?.(next);
    settings.onRelabel(images, next);
  };

  const add = (files: readonly File[]) => {
    if (locked || files.length === 0) return;
    const types: readonly string[] = settings.acceptedImageTypes ?? DEFAULT_REFERENCE_IMAGE_TYPES;
    const fitting = files.filter((file) => types.includes(file.type.toLowerCase()));
    const refused = fitting.length < files.length;
    const wrongType = settings.acceptedImageTypes
      ? '图片格式不受支持。'
      : '仅支持 JPG、JPEG、PNG、WEBP 图片。';
    const free = maxImages - references.length;
    if (fitting.length === 0) setNotice(wrongType);
    else if (free <= 0) setNotice(`最多上传 ${maxImages} 张参考图。`);
    else if (fitting.length > free) setNotice(`最多上传 ${maxImages} 张参考图，本次未添加，请减少图片数量。`);
    else {
      const picked = fitting.map((file) => pickedReferenceImage(file, settings.defaultImageRole));
      if (ownsImages) for (const { url } of picked) made.current.add(url);
      commit([...images, ...picked]);
      setNotice(refused ? wrongType : '');
    }
  };

  const remove = ({ id, url }: ComposerImageRef) => {
    if (locked) return;
    if (made.current.delete(url)) URL.revokeObjectURL(url);
    // There is room again.
    setNotice('');
    commit(images.filter((image) => image.id !== id));
  };

  const move = (id: string, targetId: string) => {
    const moved = moveItemById(images, id, targetId);
    if (moved !== images) commit(moved);
  };

  return { images, references, notice, add, remove, move };
}
