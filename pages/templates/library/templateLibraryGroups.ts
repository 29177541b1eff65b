import {
  Camera,
  Copy,
  GalleryHorizontalEnd,
  GalleryVertical,
  Image,
  type LucideIcon,
  NotebookPen,
  SquareDashed,
  Video,
} from 'lucide-react';
import type { PageKey } from '../../../contracts/values/pages';

export interface TemplateLibraryGroup {
  page: PageKey;
  title: string;
  icon: LucideIcon;
}

const GROUPS: readonly (TemplateLibraryGroup & { domesticOnly?: true })[] = [
  { page: 'poster', title: '图片模板', icon: Image },
  { page: 'product', title: '主图模板', icon: GalleryHorizontalEnd },
  { page: 'white', title: '白底图模板', icon: SquareDashed },
  { page: 'buyer_show', title: '买家秀模板', icon: Camera },
  { page: 'xiaohongshu_note', title: '小红书笔记模板', icon: NotebookPen, domesticOnly: true },
  { page: 'douyin_post', title: '抖音图文模板', icon: GalleryVertical, domesticOnly: true },
  { page: 'hot_clone', title: '爆款复刻模板', icon: Copy },
  { page: 'video', title: '视频模板', icon: Video },
];

export const templateLibraryGroups = (crossBorder: boolean): readonly TemplateLibraryGroup[] =>
  crossBorder
    ? GROUPS.filter(({ domesticOnly }) => !domesticOnly).map((group) => ({
        ...group,
        title: `跨境${group.title}`,
      }))
    : GROUPS;
