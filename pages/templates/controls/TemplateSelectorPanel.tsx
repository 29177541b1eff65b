import { Checkbox } from '../../ui/Checkbox';
import { Collapsible } from '../../ui/Collapsible';
import { TemplatePickSelect } from './TemplatePickSelect';
import { TemplateSaveButton, type TemplateSaveButtonProps } from './TemplateSaveButton';
import styles from './TemplateSelectorPanel.module.css';

/** Reads and saves the templates of a page. It belongs inside a `TemplateWorkspace`, beside the page's form. */
export function TemplateSelectorPanel(props: TemplateSaveButtonProps) {
  return (
    <section className={styles.panel} aria-label="模板">
      <h3>
        模板 <small>选择即读取</small>
      </h3>
      <TemplatePickSelect page={props.page} businessMode={props.businessMode} />
      <TemplateSaveButton {...props} />
      <TemplateAssetSaveOptions />
    </section>
  );
}

/** Uncontrolled: `saveCurrentAsTemplate` reads the boxes by their names. */
function TemplateAssetSaveOptions() {
  return (
    <Collapsible title="模板保存范围">
      <div className={styles.options}>
        {['商品图', '场景图', '模特图'].map((kind, index) => (
          <Checkbox key={kind} name={`template_asset_${index}`} value={kind} defaultChecked={index > 0}>
            {kind}
          </Checkbox>
        ))}
        <Checkbox name="template_protected" defaultChecked>
          保存为受保护模板，子账号按权限查看
        </Checkbox>
      </div>
    </Collapsible>
  );
}
