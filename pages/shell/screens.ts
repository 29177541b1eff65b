import { type ComponentType, createElement, lazy, useState } from 'react';
import type { BusinessMode } from '../../contracts/values/businessMode';
import type { FeatureCatalogueEntry, PageKey } from '../../contracts/values/pages';
import { ComingSoonPage } from './features/ComingSoonPage';
import { HomeDashboard } from './home/HomeDashboard';
import { sideNavGroups } from './navGroups';
import type { ScreenProps } from './ScreenProps';

type Screen = ComponentType<ScreenProps>;

const fetches: (() => Promise<void>)[] = [];

/** Fetches every page before it is asked for, one after the other. */
export async function fetchScreens(): Promise<void> {
  for (const fetch of fetches) await fetch();
}

/** A page with a file of its own. It takes what it needs of what the shell gives. */
function screen(load: () => Promise<Screen>): Screen {
  let there: Screen | undefined;
  const awaited = lazy(async () => ({ default: await load() }));
  fetches.push(async () => {
    there ??= await load();
  });
  return (given) => {
    // Decided once: another component in the same place would lose what the user has entered.
    const [Page] = useState(() => there ?? awaited);
    return createElement(Page, given);
  };
}

/** The same for a page with names of its own, or with settings. */
const screenWith = <Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  props: (given: ScreenProps) => Props,
): Screen =>
  screen(async () => {
    const Page = await load();
    return (given) => createElement(Page, props(given));
  });

/** Not built yet; the comment says where the page will live. */
export const later: Screen = ({ title, businessMode, onNavigate }) =>
  createElement(ComingSoonPage, { title, onNavigate, open: openFeatures(businessMode) });

/** The first few features of a market that can be used. */
const openFeatures = (businessMode: BusinessMode): FeatureCatalogueEntry[] =>
  sideNavGroups(businessMode)
    .flatMap(({ items }) => items)
    .filter(({ key }) => screens[key] !== later)
    .slice(0, 5);

/** Every page that can be opened. */
export const screens: { readonly [page in PageKey]?: Screen } = {
  // Always the first page, so it is there with the workbench.
  dashboard: HomeDashboard,
  guide: screenWith(
    async () => (await import('./features/HelpGuidePage')).HelpGuidePage,
    ({ onNavigate, onReturnFromGuide }) => ({ onNavigate, onReturn: onReturnFromGuide }),
  ),

  multi_image: screen(
    async () => (await import('../image/generation/ImageGenerationPage')).ImageGenerationPage,
  ),
  white: screen(
    async () => (await import('../image/white-background/WhiteBackgroundPage')).WhiteBackgroundPage,
  ),
  hot_clone: screen(async () => (await import('../image/hot-clone/HotClonePage')).HotClonePage),
  ecommerce_set_designer: later, // ecommerce-set/EcommerceSetDesigner

  sku_image: later, // product/SkuImagePage
  buyer_show: later, // product/BuyerShowPage
  buyer_show_batch: later, // product/BuyerShowBatchPage
  batch: later, // product/BatchPage
  videoBatch: later, // product/BatchPage, for videos only
  product_package: later, // product/ProductPackagePage
  xiaohongshu_note: later, // product/ContentCopyPage, kind "xiaohongshu"
  douyin_post: later, // product/ContentCopyPage, kind "douyin"

  pose_studio: later, // pose/PoseStudioPage
  pose_generation: later, // pose/PoseGenerationPage
  outfit_batch: later, // pose/OutfitBatchPage

  video: later, // video/VideoStudioPage
  motion_transfer: later, // video/VideoStudioPage
  video_upscale: later, // video/VideoStudioPage
  video_replace_person: later, // video/VideoStudioPage
  ai_director: later, // video/DirectorWorkPage
  video_tools: later, // video/VideoToolsPage
  video_subtitle_erase: later, // video/VideoToolsPage
  watermark_remove: later, // video/VideoLinkDownloadPage
  hidden_watermark_remove: later, // video/HiddenWatermarkPage
  digital_human: later, // digital-human/DigitalHumanPage

  canvas: later, // canvas/CanvasStudioPage
  ai_agent_workflow: later, // agents/AgentWorkspace
  agent_access: later, // agents/AgentAccessPage
  dou_shop_collector: later, // hot-collector/HotCollectorPage

  asset_library: screen(async () => (await import('../library/AssetLibraryPage')).AssetLibraryPage),
  style_library: screen(async () => (await import('../library/StyleLibraryPage')).StyleLibraryPage),
  templates: later, // library/TemplateLibraryPage
  task_center: later, // tasks/TaskCenterPage
  history: later, // tasks/HistoryPage

  account: later, // account/AccountPage
  points: later, // account/UsagePage
  recharge: later, // account/RechargePage
  tickets: later, // account/TicketCenterPage
};
