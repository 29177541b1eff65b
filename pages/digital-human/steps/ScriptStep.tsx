/*
 * Draws the step in which scripts are typed, rewritten, generated and gathered into a list for
 * voicing. The component keeps no state of its own: it reads form, options and the running job
 * from `studio`, the inputs are bound to the form through `formFields`, and the buttons call the
 * studio's methods. What they change comes back through `useSelector` and redraws the step. The
 * button at the foot leads on to 'tts' once `scriptsForVoicing` finds at least one script.
 */
import { FileText, ImageIcon } from 'lucide-react';
import { notePress } from '../../base/pressSeries';
import { useSelector } from '../../base/useSelector';
import { settledPrice } from '../../forms/price/Price';
import { Button } from '../../ui/Button';
import { Collapsible } from '../../ui/Collapsible';
import { EmptyState } from '../../ui/EmptyState';
import { LabeledInputField } from '../../ui/LabeledInputField';
import { LabeledSelectField } from '../../ui/LabeledSelectField';
import { LabeledTextareaField } from '../../ui/LabeledTextareaField';
import { onFirstClick } from '../../ui/onFirstClick';
import { SectionHeader } from '../../ui/SectionHeader';
import { plainOptions } from '../../ui/selectOptions';
import { scriptBlocker } from '../blockers';
import page from '../DigitalHumanPage.module.css';
import { scriptPriceText } from '../options/priceTexts';
import styles from '../Results.module.css';
import type { Studio } from '../Studio';
import { formNumbers, scriptsForVoicing } from '../studioForm';
import { formFields, PictureField } from './formFields';
import { StepLayout } from './StepLayout';

/**
 * The choice is held in `form.scriptType`, which `scriptRequests` sends as `script_type`, so this
 * list affects the request as well as the screen.
 */
const SCRIPT_TYPES = plainOptions(['带货', '种草', '知识讲解', '品牌介绍', '直播预告', '售后说明']);
/**
 * Held in `form.platform` and sent as `target_platform`.
 */
const PLATFORMS = plainOptions(['抖音', '小红书', '淘宝', '快手']);

/**
 * Rows are keyed by the draft's text, so the list relies on no two drafts having the same text;
 * equal keys would make React mix up rows. Removing a draft compares objects, not texts, and hands
 * the studio a new array. On the rewrite and generate buttons `notePress` sits in the capture
 * phase, so it runs before the click handler that starts the work.
 */
export function ScriptStep({ studio }: { studio: Studio }) {
  // `busy` is null when idle, else the name of the running job. It holds one name at a time, so at
  // most one of the rewrite button, the generate button and the picture note shows progress.
  const { form, options, busy } = useSelector(studio);
  // Both helpers return props to spread into a field. The numbers passed to `number` are the
  // limits: 5 to 120 seconds for the duration and 1 to 10 for the count. The count is still put
  // through `formNumbers` before use, here and in `scriptRequests`.
  const { text, number } = formFields(studio, form);
  // With a count above 1, the price line takes its number of charges from `studio.planScripts()`,
  // not from the count that was entered.
  const { drafts, productImage } = form;
  // Spaces and line breaks inside the text count here, but not in `countScriptChars`: '你好 吗' is 4
  // here and 3 for the price. Passing `maxChars` changes the look of the counter and disables
  // nothing in this step.
  const { length } = form.script.trim();
  // A truthy result from `scriptBlocker` comes first, so a reason given as text reaches the
  // button; otherwise a running job disables it without one. An upload counts as a job too. That
  // matters for generating, because `scriptRequests` puts the image's address into the body and
  // would leave it out if the request were built before the upload had ended.
  const off = scriptBlocker(options) || busy !== null;
  // The address decides whether there is an image, not the name. While an upload runs, the picture
  // field shows its progress text in place of this note.
  const imageNote = productImage.url ? `商品图已就绪：${productImage.name}` : '上传商品图（可选）';
  return (
    <StepLayout
      studio={studio}
      title="文案清单"
      count={`${drafts.length} 条`}
      action={
        <Button size="small" onClick={studio.addScriptToDrafts}>
          加入文案清单
        </Button>
      }
      form={
        <>
          <SectionHeader
            title="口播文案"
            right={
              <p className={length > options.maxChars ? styles.failure : styles.meta}>
                {length} / {options.maxChars} 字
              </p>
            }
          />
          <LabeledTextareaField
            label="文案内容"
            rows={7}
            placeholder="粘贴文案，或在下方让 AI 帮你写…"
            {...text('script')}
          />
          <small>
            建议 {options.recommendedChars} 字，支持 {options.minChars}–{options.maxChars} 字
          </small>
          <Collapsible section title="改写文案">
            <div className={page.stack}>
              <LabeledInputField label="改写要求" {...text('instruction')} />
              <div className={page.row}>
                <small>改写{settledPrice.note}</small>
                <Button
                  disabled={off}
                  busy={busy === 'rewrite'}
                  onClickCapture={notePress}
                  onClick={studio.runScriptRewrite}
                >
                  改写文案
                </Button>
              </div>
            </div>
          </Collapsible>
          <Collapsible section title="帮我写文案" summary="商品、卖点与要求">
            <div className={page.stack}>
              <LabeledInputField label="商品名称" placeholder="例如：便携榨汁杯" {...text('productName')} />
              <LabeledInputField label="核心卖点" placeholder="功能、特点或优惠" {...text('sellingPoints')} />
              <div className={page.pair}>
                <LabeledSelectField label="类型" options={SCRIPT_TYPES} {...text('scriptType')} />
                <LabeledSelectField label="平台" options={PLATFORMS} {...text('platform')} />
                <LabeledInputField label="时长（秒）" align="end" {...number('duration', 5, 120)} />
                <LabeledInputField label="生成数量" align="end" {...number('count', 1, 10)} />
              </div>
              <PictureField
                title="商品图识别"
                note={busy === 'product_image' ? '正在上传…' : imageNote}
                url={productImage.url}
                icon={ImageIcon}
                disabled={busy !== null}
                onFile={studio.uploadProductImage}
                onClear={studio.removeProductImage}
              />
              <LabeledTextareaField
                label="补充要求"
                rows={2}
                placeholder="例如：更口语化，先说使用场景"
                {...text('requirement')}
              />
              <div className={page.row}>
                <small>
                  {scriptPriceText(options.rules)}
                  {formNumbers.count(form.count) > 1 && `，本次 ${studio.planScripts().length} 次`}
                  ，最终扣点以服务端返回为准
                </small>
                <Button
                  disabled={off}
                  busy={busy === 'script'}
                  onClickCapture={notePress}
                  onClick={studio.runScriptGeneration}
                >
                  生成文案
                </Button>
              </div>
            </div>
          </Collapsible>
        </>
      }
      foot={
        <Button
          look="strong"
          size="large"
          disabled={scriptsForVoicing(form).length === 0 && '请先填写、生成或加入至少一条口播文案。'}
          onClick={() => studio.goTo('tts')}
        >
          下一步：配音
        </Button>
      }
    >
      <p className={styles.meta}>清单中的文案会批量配音；清单为空时使用左侧文案。</p>
      {drafts.length === 0 && (
        <EmptyState
          icon={FileText}
          title="一条文案，也可以直接开始"
          text="批量配音时，将多条文案加入清单。"
        />
      )}
      <ul className={styles.rows}>
        {drafts.map((draft, index) => (
          <li key={draft.text}>
            <div className={styles.head}>
              <b>文案 {index + 1}</b>
              <p className={styles.meta}>
                {draft.source === 'ai' ? 'AI 生成' : '手动添加'} · {draft.text.length} 字
              </p>
              <Button
                look="quiet"
                size="small"
                danger
                onClick={onFirstClick(() =>
                  studio.change({ drafts: drafts.filter((other) => other !== draft) }),
                )}
              >
                移除
              </Button>
            </div>
            <p className={styles.script}>{draft.text}</p>
          </li>
        ))}
      </ul>
    </StepLayout>
  );
}
