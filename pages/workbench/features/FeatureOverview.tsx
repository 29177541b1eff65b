import { ArrowLeft } from 'lucide-react';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type {
  FeatureCatalogueEntry,
  FeatureCatalogueSection,
  PageKey,
} from '../../../contracts/values/pages';
import { Button } from '../../ui/Button';
import { PageHeader } from '../../ui/PageHeader';
import { pageIcons } from '../pageIcons';
import styles from './FeatureOverview.module.css';
import { FeaturePicture } from './FeaturePicture';
import { featureArt } from './featureArt';

const COLUMNS = 9;

interface FeatureOverviewProps {
  groups: readonly FeatureCatalogueSection[];
  onSelect: (page: PageKey, businessMode?: BusinessMode) => void;
  onClose: () => void;
}

/** All features of the business mode: groups with artwork as pictures, the others as lists. */
export function FeatureOverview({ groups, onSelect, onClose }: FeatureOverviewProps) {
  const shown = groups
    .map(({ title, items }) => ({ title, items: items.filter(({ disabledReason }) => !disabledReason) }))
    .filter(({ items }) => items.length > 0);
  const isPictured = ({ items }: FeatureCatalogueSection) => items.every(({ key }) => featureArt[key]);
  const pictured = shown.filter((group) => group.items.length > 1 && isPictured(group));
  const listed = shown.filter((group) => !pictured.includes(group));
  const spans = spansOfLists(listed);
  const open = ({ key, businessMode }: FeatureCatalogueEntry) => onSelect(key, businessMode);

  return (
    <section className={styles.page} aria-label="全部功能">
      <PageHeader title="全部功能">
        <Button icon={ArrowLeft} onClick={onClose}>
          返回工作区
        </Button>
      </PageHeader>
      {pictured.map(({ title, items }) => (
        <section key={title} className={styles.pictured} data-few={items.length <= 3 || undefined}>
          <h2>{title}</h2>
          {items.map((entry, position) => (
            <button
              key={`${entry.key}:${entry.businessMode}`}
              type="button"
              className={styles.feature}
              // In a row with few features, the first ones are wider.
              data-wide={position < COLUMNS - items.length || undefined}
              onClick={() => open(entry)}
            >
              <FeaturePicture page={entry.key} />
              <span>{entry.label}</span>
            </button>
          ))}
        </section>
      ))}
      <div className={styles.lists}>
        {listed.map(({ title, items }, position) => (
          <section key={title} style={{ gridColumn: `span ${spans[position]}` }}>
            <h2>{title}</h2>
            {items.map((entry) => {
              const Icon = pageIcons[entry.key];
              return (
                <button key={`${entry.key}:${entry.businessMode}`} type="button" onClick={() => open(entry)}>
                  {Icon && <Icon aria-hidden />}
                  <span>{entry.label}</span>
                </button>
              );
            })}
          </section>
        ))}
      </div>
    </section>
  );
}

/** The longest lists span two columns. */
function spansOfLists(lists: readonly FeatureCatalogueSection[]): number[] {
  const fullest = [...lists].sort((a, b) => b.items.length - a.items.length);
  const wide = new Set(fullest.slice(0, Math.max(0, COLUMNS - lists.length)));
  return lists.map((list) => (wide.has(list) ? 2 : 1));
}
