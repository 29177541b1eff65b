import { createElement, lazy } from 'react';
import type { PageKey } from '../../../contracts/values/pages';
import type { GenerationMode } from '../../image/workspace/GenerationOrder';
import type { Screen } from './screen';

interface DevelopmentScreen {
  /** Gives the screen its title and its `page` property. */
  page: PageKey;
  /** Use React's `lazy`, not `screen`: a packaged client must not fetch it ahead. */
  Screen: Screen;
}

const GenerationPage = lazy(async () => ({
  default: (await import('../../image/workspace/GenerationPage')).GenerationPage,
}));

const VideoEditorTrial = lazy(async () => ({
  default: (await import('../../video/editor/VideoEditorTrial')).VideoEditorTrial,
}));

const ContentAgentPage = lazy(async () => ({
  default: (await import('../../product/copywriting/ContentAgentPage')).ContentAgentPage,
}));

const generationPage = (mode: GenerationMode, page: PageKey = mode): DevelopmentScreen => ({
  page,
  Screen: (given) => createElement(GenerationPage, { ...given, page: mode, detailCount: 9 }),
});

/** Pages that no navigation leads to, by the name that `openDevelopmentPage` takes. Keep sorted. */
export const developmentScreens: Readonly<Record<string, DevelopmentScreen>> = {
  buyer_show: generationPage('buyer_show'),
  content_agent: { page: 'content_agent', Screen: ContentAgentPage },
  detail: generationPage('detail'),
  poster: generationPage('poster'),
  product: generationPage('product'),
  product_main_ai: generationPage('product', 'product_main_ai'),
  video: generationPage('video'),
  video_editor: { page: 'video', Screen: () => createElement(VideoEditorTrial) },
};
