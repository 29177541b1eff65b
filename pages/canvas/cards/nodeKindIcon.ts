/*
 * Chooses the icon for a node's kind, letting `isAudioNode` overrule the stored type and falling
 * back to the image icon for an unlisted type.
 */
import { FileText, ImageIcon, type LucideIcon, Video, Volume2 } from 'lucide-react';
import type { CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { isAudioNode } from '../document/canvasNodes';

export const NODE_KIND_ICONS = { markdown: FileText, image: ImageIcon, video: Video, audio: Volume2 };

export const nodeKindIcon = (node: CanvasNode): LucideIcon =>
  NODE_KIND_ICONS[isAudioNode(node) ? 'audio' : node.type] ?? ImageIcon;
