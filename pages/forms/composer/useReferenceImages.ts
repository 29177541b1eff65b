import { useEffect, useRef, useState } from 'react';
import {
  type ComposerImageRef,
  MAX_REFERENCE_IMAGES,
  pickedReferenceImage,
  REFERENCE_IMAGE_TYPES,
  relabelReferenceImages,
} from './ComposerImageRef';
import { moveItemById } from './moveItemById';

/** Reassigns the roles whenever a picture is added, moved or deleted. */
export type AssignImageRoles = (images: readonly ComposerImageRef[]) => readonly ComposerImageRef[];

interface ReferenceImageSettings {
  onImagesChange: ((images: ComposerImageRef[]) => void) | undefined;
  defaultImageRole: string;
  assignImageRoles: AssignImageRoles | undefined;
  /** Nothing can be added or deleted. */
  locked: boolean;
  /** Called when labels change, so the prompt's tokens can be rewritten. */
  onRelabel: (before: readonly ComposerImageRef[], after: readonly ComposerImageRef[]) => void;
}

/** The pictures of a composer, and the addresses that they are shown by. */
export function useReferenceImages(settings: ReferenceImageSettings) {
  const { onImagesChange, locked } = settings;
  const [images, setImages] = useState<ComposerImageRef[]>([]);
  const [notice, setNotice] = useState('');
  useEffect(() => {
    onImagesChange?.(images);
  }, [images, onImagesChange]);

  const made = useRef(new Set<string>());
  useEffect(() => {
    const addresses = made.current;
    return () => {
      for (const address of addresses) URL.revokeObjectURL(address);
    };
  }, []);

  const commit = (changed: readonly ComposerImageRef[]) => {
    const next = relabelReferenceImages(settings.assignImageRoles?.(changed) ?? changed);
    setImages(next);
    settings.onRelabel(images, next);
  };

  const add = (files: readonly File[]) => {
    if (locked || files.length === 0) return;
    const fitting = files.filter(({ type }) => REFERENCE_IMAGE_TYPES.includes(type.toLowerCase()));
    const wrongType = fitting.length < files.length ? '仅支持 JPG、JPEG、PNG、WEBP 图片。' : '';
    const free = MAX_REFERENCE_IMAGES - images.length;
    if (fitting.length === 0) setNotice(wrongType);
    else if (free <= 0) setNotice(`最多上传 ${MAX_REFERENCE_IMAGES} 张参考图。`);
    else if (fitting.length > free)
      setNotice(`最多上传 ${MAX_REFERENCE_IMAGES} 张参考图，本次未添加，请减少图片数量。`);
    else {
      const picked = fitting.map((file) => pickedReferenceImage(file, settings.defaultImageRole));
      for (const { url } of picked) made.current.add(url);
      commit([...images, ...picked]);
      setNotice(wrongType);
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

  return { images, notice, dismissNotice: () => setNotice(''), add, remove, move };
}
