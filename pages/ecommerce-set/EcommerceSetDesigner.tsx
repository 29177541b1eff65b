import { useEffect, useMemo, useState } from 'react';
import { currentAccountScope } from '../base/accountScope';
import { HiddenHeading } from '../ui/HiddenHeading';
import styles from './EcommerceSetDesigner.module.css';
import { SetControls } from './screen/SetControls';
import { SetHistory } from './screen/SetHistory';
import { SetPlan } from './screen/SetPlan';
import { SetResults } from './screen/SetResults';
import { startSetDesigner } from './startSetDesigner';
import { SetDesigner, type SetDesignerOptions } from './state/SetDesigner';

const OLD_TITLES = ['电商套图设计器', '主图/商详设计'];

/** From a few product photos to a planned, generated and saved set of listing images. */
export function EcommerceSetDesigner({ title, ...options }: SetDesignerOptions & { title: string }) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: the session changes with every balance, the scope only with the sign-in
  const designer = useMemo(
    () => new SetDesigner(options),
    [options.apiClient, options.businessMode, currentAccountScope()],
  );
  useEffect(() => startSetDesigner(designer), [designer]);
  const [isEditing, setEditing] = useState(false);
  const pageTitle = OLD_TITLES.includes(title) ? '商品套图' : title;

  return (
    <div className={styles.page} key={designer.scope.generation}>
      <HiddenHeading>{isEditing ? '套图逐图编辑' : pageTitle}</HiddenHeading>
      {!isEditing && <SetControls designer={designer} />}
      <div className={styles.desk}>
        <SetPlan designer={designer} isEditing={isEditing} onEditingChange={setEditing} />
        {!isEditing && (
          <div className={styles.dock} data-area="results">
            <SetResults designer={designer} />
            <SetHistory designer={designer} />
          </div>
        )}
      </div>
    </div>
  );
}
