import { LayoutTemplate } from 'lucide-react';
import { useState } from 'react';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { PageKey } from '../../../contracts/values/pages';
import type { AccountSession } from '../../api/AccountSession';
import { EmptyState } from '../../ui/EmptyState';
import { PageHeader } from '../../ui/PageHeader';
import { SectionList } from '../../ui/SectionList';
import { TemplateLockPanel } from '../lock/TemplateLockPanel';
import { useTemplateLock } from '../lock/useTemplateLock';
import type { TemplateClient } from '../store/templateChanges';
import { templatesForPage } from '../store/templateStore';
import { useSavedTemplates } from '../store/useSavedTemplates';
import styles from './TemplateLibraryPage.module.css';
import { TemplateTable } from './TemplateTable';
import { templateLibraryGroups } from './templateLibraryGroups';

interface TemplateLibraryPageProps {
  title: string;
  businessMode: BusinessMode;
  apiClient: TemplateClient;
  session: AccountSession;
}

/** The account's templates of one market, by the workspace that they belong to. */
export function TemplateLibraryPage({ title, businessMode, apiClient, session }: TemplateLibraryPageProps) {
  const locked = useTemplateLock() === 'locked';
  const saved = useSavedTemplates();
  const [selected, select] = useState<PageKey>('poster');
  const groups = templateLibraryGroups(businessMode === 'crossBorder').map((group) => ({
    ...group,
    templates: templatesForPage(group.page, businessMode, saved),
  }));
  const current = groups.find(({ page }) => page === selected);

  return (
    <div className={styles.page}>
      <div className={styles.header}>
        <PageHeader title={title} />
      </div>
      <TemplateLockPanel session={session} />
      {!locked && current && (
        <div className={styles.library}>
          <SectionList
            title="工作区"
            sections={groups.map(({ page, title, icon, templates }) => ({
              key: page,
              label: title,
              icon,
              note: `${templates.length} 个`,
            }))}
            current={selected}
            onSelect={select}
          />
          <section className={styles.templates} aria-label={current.title}>
            <header>
              <h2>{current.title}</h2>
              <p>当前工作区 · {current.templates.length} 个模板</p>
            </header>
            {current.templates.length > 0 ? (
              <TemplateTable key={selected} templates={current.templates} apiClient={apiClient} />
            ) : (
              <EmptyState alone icon={LayoutTemplate} title="暂无已保存模板" />
            )}
          </section>
        </div>
      )}
    </div>
  );
}
