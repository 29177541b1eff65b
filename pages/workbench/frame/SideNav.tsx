import { ChevronRight, CircleQuestionMark, CircleUserRound, LayoutGrid, type LucideIcon } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type {
  FeatureCatalogueEntry,
  FeatureCatalogueSection,
  PageKey,
} from '../../../contracts/values/pages';
import { pageIcons } from '../pageIcons';
import styles from './SideNav.module.css';

interface SideNavProps {
  groups: readonly FeatureCatalogueSection[];
  activePage: PageKey;
  activeBusinessMode: BusinessMode;
  overviewOpen: boolean;
  onSelect: (page: PageKey, businessMode?: BusinessMode) => void;
  onShowAllFeatures: () => void;
}

/** The navigation rail: feature groups and footer links. */
export function SideNav({
  groups,
  activePage,
  activeBusinessMode,
  overviewOpen,
  onSelect,
  onShowAllFeatures,
}: SideNavProps) {
  const isActive = ({ key, businessMode }: FeatureCatalogueEntry) =>
    !overviewOpen && key === activePage && (!businessMode || businessMode === activeBusinessMode);
  const shown = groups
    .map(({ title, items }) => ({ title, items: items.filter(({ disabledReason }) => !disabledReason) }))
    .filter(({ items }) => items.length > 0);
  return (
    <nav className={styles.rail} aria-label="功能导航" data-area="navigation" data-one-stop>
      <p className={styles.caption}>创作工作台</p>
      <div className={styles.groups}>
        {shown.map(({ title, items }) => (
          <Group
            key={title}
            title={title}
            here={!overviewOpen && items.some(({ key }) => key === activePage)}
          >
            {items.map((entry) => (
              <Entry
                key={`${entry.key}:${entry.businessMode}`}
                label={entry.label}
                icon={pageIcons[entry.key]}
                active={isActive(entry)}
                onClick={() => onSelect(entry.key, entry.businessMode)}
              />
            ))}
          </Group>
        ))}
      </div>
      <div className={styles.foot}>
        <Entry label="全部功能" icon={LayoutGrid} active={overviewOpen} onClick={onShowAllFeatures} />
        <Entry label="帮助与账号" icon={CircleQuestionMark} onClick={() => onSelect('guide')} />
        {groups.some(({ items }) => items.some(({ key }) => key === 'account')) && (
          <Entry label="我的账号" icon={CircleUserRound} onClick={() => onSelect('account')} />
        )}
      </div>
    </nav>
  );
}

/** Scrolls only the group list. `scrollIntoView` would also move the starting point of the Tab key. */
function scrollGroupsTo(element: Element) {
  const list = element.closest(`.${styles.groups}`);
  if (!list) return;
  const [frame, box] = [list.getBoundingClientRect(), element.getBoundingClientRect()];
  const above = box.top - frame.top;
  const below = box.bottom - frame.bottom;
  if (above < 0) list.scrollBy({ top: above });
  else if (below > 0) list.scrollBy({ top: Math.min(above, below) });
}

interface GroupProps {
  title: string;
  /** The active page is in this group. The group follows when that changes; in between the user folds it freely. */
  here: boolean;
  children: React.ReactNode;
}

function Group({ title, here, children }: GroupProps) {
  const [state, setState] = useState({ here, open: here });
  if (state.here !== here) setState({ here, open: here });
  return (
    <details
      className={styles.group}
      open={state.open}
      onToggle={(event) => {
        const { open } = event.currentTarget;
        if (open === state.open) return;
        setState({ here, open });
        // In a small window the group may open below the visible area.
        if (open) scrollGroupsTo(event.currentTarget);
      }}
    >
      <summary>
        {title}
        <ChevronRight aria-hidden />
      </summary>
      <div className={styles.entries}>{children}</div>
    </details>
  );
}

interface EntryProps {
  label: string;
  icon: LucideIcon | undefined;
  active?: boolean;
  onClick: () => void;
}

function Entry({ label, icon: Icon, active = false, onClick }: EntryProps) {
  const button = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    if (active && button.current) scrollGroupsTo(button.current);
  }, [active]);
  return (
    <button
      ref={button}
      type="button"
      className={styles.entry}
      aria-current={active ? 'page' : undefined}
      title={label}
      onClick={onClick}
    >
      {Icon && <Icon aria-hidden />}
      <span>{label}</span>
    </button>
  );
}
