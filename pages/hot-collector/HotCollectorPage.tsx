import { useMemo, useState } from 'react';
import type { AccountSession } from '../api/AccountSession';
import { useLoadWhenShown } from '../base/useLoadWhenShown';
import { useSelector } from '../base/useSelector';
import { Page } from '../ui/Page';
import { PageHeader } from '../ui/PageHeader';
import { Collector } from './Collector';
import styles from './HotCollectorPage.module.css';
import { FilterBar } from './screen/FilterBar';
import { HotProductDrawer } from './screen/HotProductDrawer';
import { LibraryHeader } from './screen/LibraryHeader';
import { ProductList } from './screen/ProductList';
import { type Removal, RemovalDialog } from './screen/RemovalDialog';

export function HotCollectorPage({ session }: { session: AccountSession }) {
  const collector = useMemo(() => new Collector(session.access_token), [session.access_token]);
  const state = useSelector(collector);
  const [removal, setRemoval] = useState<Removal | null>(null);
  useLoadWhenShown(collector.show);

  return (
    <Page className={styles.page}>
      <div>
        <PageHeader title="爆款采集" />
        <LibraryHeader collector={collector} state={state} onRemove={setRemoval} />
      </div>
      <FilterBar collector={collector} state={state} />
      <ProductList collector={collector} state={state} onRemove={setRemoval} />
      {state.drawerProduct && (
        <HotProductDrawer product={state.drawerProduct} onClose={() => collector.showInDrawer(null)} />
      )}
      {removal && <RemovalDialog removal={removal} onClose={() => setRemoval(null)} />}
    </Page>
  );
}
