import type { BusinessMode } from '../../contracts/values/businessMode';
import {
  crossNav,
  domesticNav,
  type FeatureCatalogueSection,
  navigablePageKey,
  type PageKey,
  workspaceKey,
} from '../../contracts/values/pages';

/** A page that stays mounted from its first showing to the next sign-in or sign-out. */
export interface KeptWorkspace extends Place {
  readonly key: string;
}

export interface Place {
  readonly businessMode: BusinessMode;
  readonly page: PageKey;
  /** Names a row of `developmentScreens`, which is shown in place of the page's own screen. */
  readonly developmentPage?: string;
}

export interface Navigation extends Place {
  /** In the order of first showing; the list only grows. */
  readonly kept: readonly KeptWorkspace[];
  /** The overview covers the work area; the page under it stays active. */
  readonly overviewOpen: boolean;
  /** Where the guide was opened from. */
  readonly guideReturn: Place | null;
}

export const workspace = ({ businessMode, page, developmentPage }: Place): KeptWorkspace => ({
  key: developmentPage ? `${businessMode}:development:${developmentPage}` : workspaceKey(businessMode, page),
  businessMode,
  page,
  ...(developmentPage && { developmentPage }),
});

const home: Place = { businessMode: 'domestic', page: 'dashboard' };

export const firstNavigation: Navigation = {
  ...home,
  kept: [workspace(home)],
  overviewOpen: false,
  guideReturn: null,
};

function keepWorkspaces(
  kept: readonly KeptWorkspace[],
  more: readonly KeptWorkspace[],
): readonly KeptWorkspace[] {
  const missing = more.filter(({ key }) => !kept.some((workspace) => workspace.key === key));
  return missing.length > 0 ? [...kept, ...missing] : kept;
}

/** Two pages can share a key; the workspace then takes the page that was opened last. */
function keepShown(kept: readonly KeptWorkspace[], shown: KeptWorkspace): readonly KeptWorkspace[] {
  const other = kept.find(({ key, page }) => key === shown.key && page !== shown.page);
  return other ? kept.map((entry) => (entry === other ? shown : entry)) : keepWorkspaces(kept, [shown]);
}

export const show = (state: Navigation, place: Place): Navigation => ({
  ...state,
  developmentPage: undefined,
  ...place,
  overviewOpen: false,
  kept: keepShown(state.kept, workspace(place)),
});

/** Mounts a page without showing it. */
export const keep = (state: Navigation, place: Place): Navigation => ({
  ...state,
  kept: keepWorkspaces(state.kept, [workspace(place)]),
});

const lists = (catalogue: readonly FeatureCatalogueSection[], page: PageKey) =>
  catalogue.some(({ items }) => items.some(({ key }) => key === page));

/** Without a given market a page opens in the current one, unless only the other has it. */
function businessModeFor(page: PageKey, current: BusinessMode): BusinessMode {
  if (current === 'crossBorder' && lists(crossNav, page)) return 'crossBorder';
  return lists(domesticNav, page) && !lists(crossNav, page) ? 'domestic' : current;
}

/** Unknown pages and those without a screen change nothing. */
export function navigate(state: Navigation, target: string, businessMode?: BusinessMode): Navigation {
  const page = navigablePageKey(target);
  if (!page) return state;
  const from =
    page === 'guide' && state.page !== 'guide'
      ? {
          ...state,
          guideReturn: {
            businessMode: state.businessMode,
            page: state.page,
            developmentPage: state.developmentPage,
          },
        }
      : state;
  return show(from, { page, businessMode: businessMode ?? businessModeFor(page, state.businessMode) });
}

const defaultPageForSection = (businessMode: BusinessMode): PageKey =>
  businessMode === 'domestic' ? 'dashboard' : 'multi_image';

export function changeBusinessMode(state: Navigation, businessMode: BusinessMode): Navigation {
  return show(state, { businessMode, page: defaultPageForSection(businessMode) });
}

export function returnFromGuide(state: Navigation): Navigation {
  return state.guideReturn
    ? show({ ...state, guideReturn: null }, state.guideReturn)
    : navigate(state, 'dashboard');
}
