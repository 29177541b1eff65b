import { NotebookPen } from 'lucide-react';
import { PaidButton } from '../../forms/price/PaidButton';
import { settledPrice } from '../../forms/price/Price';
import { Button } from '../../ui/Button';
import { CopyActionButton } from '../../ui/CopyActionButton';
import { copyText } from '../../ui/copyText';
import { EmptyState } from '../../ui/EmptyState';
import { LabeledInputField } from '../../ui/LabeledInputField';
import { LabeledSelectField } from '../../ui/LabeledSelectField';
import { LabeledTextareaField } from '../../ui/LabeledTextareaField';
import { SectionHeader } from '../../ui/SectionHeader';
import { FormFirstPage } from '../layout/FormFirstPage';
import fields from '../layout/fields.module.css';
import type { ProductPageProps } from '../ProductPageProps';
import styles from './ContentAgentPage.module.css';
import {
  CONTENT_AGENT_KINDS,
  CONTENT_PLATFORM_OPTIONS,
  type ContentDraft,
  contentResultText,
} from './generateContent';
import { useContentAgent } from './useContentAgent';

/** Copy and scripts of eight kinds, as one plain text that the user takes to another page. */
export function ContentAgentPage({
  title,
  apiClient,
  onNavigate,
}: ProductPageProps & { onNavigate(page: string): void }) {
  const { draft, patchDraft, result, busy, message, missing, submit } = useContentAgent(apiClient);
  const field = (name: keyof ContentDraft) => ({
    'data-field': name,
    value: draft[name],
    onChange: (text: string) => patchDraft({ [name]: text }),
  });
  const kind = CONTENT_AGENT_KINDS.find(({ value }) => value === draft.kind);
  const text = result ? contentResultText(result) : '';
  return (
    <FormFirstPage
      title={title}
      label="内容设置"
      composer={
        <>
          <SectionHeader
            title="文案脚本"
            subtitle="内容生成走服务端接口，结果由用户确认后再进入图片或视频页。"
          />
          <div className={fields.stack}>
            <LabeledSelectField label="内容类型" options={CONTENT_AGENT_KINDS} {...field('kind')} />
            <LabeledSelectField label="平台" options={CONTENT_PLATFORM_OPTIONS} {...field('platform')} />
            <LabeledInputField
              label="商品名称"
              placeholder="例如：针织连衣裙、保温杯"
              {...field('productName')}
            />
            <LabeledInputField label="商品类目" placeholder="例如：女装、美妆、家居" {...field('category')} />
            <LabeledTextareaField
              label="素材引用"
              rows={2}
              placeholder="粘贴素材链接、文件名或画面描述；本页不读取浏览器数据。"
              {...field('materialBrief')}
            />
          </div>
          <SectionHeader title={kind?.label ?? draft.kind} subtitle={kind?.note} />
          <div className={fields.stack}>
            <LabeledTextareaField
              label="核心卖点"
              rows={2}
              placeholder="写清楚产品卖点、差异化、使用场景和禁忌点"
              {...field('sellingPoints')}
            />
            <LabeledTextareaField
              label="内容需求"
              rows={2}
              placeholder="例如：更适合新手妈妈，语气真实，不夸张承诺，开头要强钩子"
              {...field('requirement')}
            />
            <LabeledInputField label="目标人群" placeholder="可选" {...field('targetAudience')} />
            <div className={fields.widePair}>
              <LabeledInputField label="风格" {...field('tone')} />
              <LabeledInputField label="时长" placeholder="秒" {...field('durationSeconds')} />
            </div>
          </div>
        </>
      }
      foot={
        <PaidButton
          label="生成内容"
          price={settledPrice}
          message={message}
          missing={missing}
          busy={busy}
          busyText="生成中"
          onPress={submit}
        />
      }
    >
      <div className={styles.preview}>
        <SectionHeader
          title="结果预览"
          subtitle="复制后手动粘贴到目标页面，目标页自动填充接口后再启用直送。"
        />
        {result ? (
          <>
            <textarea aria-label="生成的内容" readOnly value={text || '服务端未返回正文内容'} />
            <div className={fields.row}>
              <CopyActionButton label="复制" onClick={() => copyText(text)} />
              <Button size="small" onClick={() => onNavigate(kind?.page ?? 'poster')}>
                打开目标页
              </Button>
              <Button size="small" disabled="资产库保存接口接通后启用">
                保存到资产库暂未开放
              </Button>
            </div>
          </>
        ) : (
          <EmptyState
            alone
            icon={NotebookPen}
            title="等待生成内容"
            text="结果会在这里展示，可复制或打开目标页继续使用。"
          />
        )}
      </div>
    </FormFirstPage>
  );
}
