import { createElement } from 'react';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { mergeUnique } from '../../../contracts/values/mergeUnique';
import type { FeatureCatalogueEntry, PageKey } from '../../../contracts/values/pages';
import { ComingSoonPage, NotIncludedPage } from '../features/ComingSoonPage';
import { sideNavGroups } from '../navGroups';
import { accountScreens } from './accountScreens';
import { agentAccessScreens } from './agentAccessScreens';
import { agentScreens } from './agentScreens';
import { canvasScreens } from './canvasScreens';
import { digitalHumanScreens } from './digitalHumanScreens';
import { ecommerceSetScreens } from './ecommerceSetScreens';
import { historyScreens } from './historyScreens';
import { homeScreens } from './homeScreens';
import { hotCollectorScreens } from './hotCollectorScreens';
import { imageScreens } from './imageScreens';
import { libraryScreens } from './libraryScreens';
import { outfitScreens } from './outfitScreens';
import { poseScreens } from './poseScreens';
import { productPackageScreens } from './productPackageScreens';
import { productScreens } from './productScreens';
import { notIncluded, type Screen, type ScreenRows } from './screen';
import { templateScreens } from './templateScreens';
import { videoScreens } from './videoScreens';

/** Every page that can be opened. Keep sorted. */
const screens: ScreenRows = mergeUnique(
  accountScreens,
  agentAccessScreens,
  agentScreens,
  canvasScreens,
  digitalHumanScreens,
  ecommerceSetScreens,
  historyScreens,
  homeScreens,
  hotCollectorScreens,
  imageScreens,
  libraryScreens,
  outfitScreens,
  poseScreens,
  productPackageScreens,
  productScreens,
  templateScreens,
  videoScreens,
);

/** Shown for a page key without a row. */
const comingSoonScreen: Screen = ({ title }) => createElement(ComingSoonPage, { title });

const notIncludedScreen: Screen = ({ page, title, businessMode, onNavigate, videoToolsRequest }) =>
  createElement(NotIncludedPage, {
    title,
    onNavigate,
    open: openFeatures(businessMode),
    wasGivenVideo: page === 'video_tools' && videoToolsRequest?.source !== undefined,
  });

export function screenFor(page: PageKey): Screen {
  const row = screens[page];
  return row === notIncluded ? notIncludedScreen : (row ?? comingSoonScreen);
}

/** What makes or edits videos in place of the pages that are missing. */
const videoFeatures: readonly PageKey[] = ['digital_human', 'videoBatch', 'canvas', 'ai_agent_workflow'];

const openFeatures = (businessMode: BusinessMode): FeatureCatalogueEntry[] => {
  const entries = sideNavGroups(businessMode).flatMap(({ items }) => items);
  return videoFeatures.flatMap((page) => entries.find(({ key }) => key === page) ?? []);
};
