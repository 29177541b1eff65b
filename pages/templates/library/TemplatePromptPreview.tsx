import type { SavedTemplate } from '../store/SavedTemplate';
import { promptFieldLabel, templatePromptDetails, templatePromptSummary } from '../store/templatePayload';
import styles from './TemplatePromptPreview.module.css';

export function TemplatePromptPreview({ template }: { template: SavedTemplate }) {
  const prompts = templatePromptDetails(template);
  if (prompts.length === 0) return <p className={styles.well}>此模板暂时没有可预览的提示词。</p>;
  return (
    <div className={styles.well}>
      <h3>
        模板内容 <small>{prompts.length} 个提示词</small>
      </h3>
      <p className={styles.summary}>{templatePromptSummary(template, 140)}</p>
      <dl tabIndex={0}>
        {prompts.map(({ name, value }) => (
          <div key={name}>
            <dt>{promptFieldLabel(name)}</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
    </div>
  );
}
