import { memo, useState } from 'react';
import { GenerationResultsPanel } from '../../tasks/cards/GenerationResultsPanel';
import { Button } from '../../ui/Button';
import { SectionHeader } from '../../ui/SectionHeader';
import { Tabs } from '../../ui/Tabs';
import { FormFirstPage } from '../layout/FormFirstPage';
import fields from '../layout/fields.module.css';
import type { ProductPageProps } from '../ProductPageProps';
import styles from './ProductPackagePage.module.css';
import { PACKAGE_STEP_ORDER, PACKAGE_TAB_LABELS } from './packageSteps';
import { PackageDock } from './screen/PackageDock';
import { PackageContents, PackageProducts } from './screen/PackageIntake';
import { PackageLog, PackagePending, PackageRunPanel } from './screen/PackageRunPanel';
import { PackageStepPanel } from './screen/PackageStepPanel';
import { useProductPackage } from './useProductPackage';

const TABS = [...PACKAGE_STEP_ORDER, 'run'] as const;

const TAB_ENTRIES = TABS.map((value, index) => ({
  value,
  label: (
    <>
      <span className={styles.number}>{index + 1}</span>
      {value === 'run' ? '执行' : PACKAGE_TAB_LABELS[value]}
    </>
  ),
}));

/** Editing the form doesn't render the cards again. */
const PackageResults = memo(GenerationResultsPanel);

/** Main, white-background, detail and SKU pictures for many products, each product in a folder of its own. */
export function ProductPackagePage(props: ProductPageProps) {
  const page = useProductPackage(props);
  const [tab, setTab] = useState<(typeof TABS)[number]>('main_images');
  const move = (by: number) => setTab(TABS[TABS.indexOf(tab) + by] ?? tab);
  return (
    <FormFirstPage
      title="一键商品素材包"
      label="商品素材"
      composer={<PackageProducts page={page} />}
      foot={<PackageContents page={page} onConfigure={setTab} />}
    >
      <div className={styles.work}>
        <PackagePending page={page} />
        <div>
          <header className={fields.heading}>
            <h2>分步配置</h2>
            <p className={fields.note}>按步骤配置每类素材参数，执行后按商品分别保存。</p>
          </header>
          <Tabs label="分步配置" tabs={TAB_ENTRIES} value={tab} onChange={setTab}>
            <div className={styles.panel}>
              {tab === 'run' ? (
                <PackageRunPanel page={page} />
              ) : (
                <>
                  <PackageStepPanel page={page} step={tab} />
                  <div className={fields.spread}>
                    <Button disabled={tab === 'main_images'} onClick={() => move(-1)}>
                      上一步
                    </Button>
                    <Button look="strong" onClick={() => move(1)}>
                      下一步
                    </Button>
                  </div>
                </>
              )}
            </div>
          </Tabs>
        </div>
        {page.hasHistory && (
          <div className={styles.history}>
            <SectionHeader
              title="素材包任务 · 按原任务保存与恢复"
              right={
                <>
                  {page.selectedTaskId && (
                    <Button disabled={page.isBusy} onClick={page.saveSelected}>
                      重新保存选中任务
                    </Button>
                  )}
                  <Button onClick={page.saveReports}>按实际结果保存报告</Button>
                </>
              }
            />
            <PackageResults
              page="product_package"
              businessMode={props.businessMode}
              selectedTaskId={page.selectedTaskId}
              onRestore={page.restore}
              onRegenerate={page.regenerate}
            />
          </div>
        )}
        <PackageLog page={page} />
      </div>
      <PackageDock page={page} isNext={tab === 'run'} />
    </FormFirstPage>
  );
}
