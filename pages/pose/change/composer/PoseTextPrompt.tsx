import { BookOpen } from 'lucide-react';
import { useState } from 'react';
import { Button } from '../../../ui/Button';
import { LabeledTextareaField } from '../../../ui/LabeledTextareaField';
import { SegmentedControl } from '../../../ui/SegmentedControl';
import type { PoseFormProps } from '../PoseFormProps';
import styles from './PoseComposer.module.css';

const TEXT_PROMPT_SUGGESTIONS = {
  背景: ['保持原有背景', '简洁摄影棚背景'],
  人物: ['双手叉腰', '侧身回眸', '自然坐姿', '轻盈半蹲'],
  服装: ['保持服装款式不变', '保持服装颜色不变'],
};

type Category = keyof typeof TEXT_PROMPT_SUGGESTIONS;

const CATEGORIES = (Object.keys(TEXT_PROMPT_SUGGESTIONS) as Category[]).map((value) => ({
  value,
  label: value,
}));

export function PoseTextPrompt({ workspace: { form }, state: { textPrompt, busy } }: PoseFormProps) {
  const [isBankOpen, setBankOpen] = useState(false);
  const [category, setCategory] = useState<Category>('人物');
  return (
    <div className={styles.prompt} data-field="prompt">
      <LabeledTextareaField
        label="提示词"
        rows={3}
        value={textPrompt}
        placeholder="将图中模特调整为一个更具创意和时尚感的姿势。"
        onChange={form.changePrompt}
      />
      <Button
        look="quiet"
        size="small"
        icon={BookOpen}
        className={styles.bankToggle}
        aria-expanded={isBankOpen}
        onClick={() => setBankOpen(!isBankOpen)}
      >
        词库
      </Button>
      {isBankOpen && (
        <section aria-label="词库" className={styles.bank}>
          <div className={styles.segments}>
            <SegmentedControl label="词库分类" options={CATEGORIES} value={category} onChange={setCategory} />
          </div>
          {TEXT_PROMPT_SUGGESTIONS[category].map((word) => (
            <Button key={word} size="small" disabled={busy} onClick={() => form.addPromptWord(word)}>
              {word}
            </Button>
          ))}
        </section>
      )}
      <p className={styles.note}>文字模式只使用客户模特图和输入原文，不附加姿势参考图。</p>
    </div>
  );
}
