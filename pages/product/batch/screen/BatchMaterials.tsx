import { Collapsible } from '../../../ui/Collapsible';
import { DropArea } from '../../../ui/DropArea';
import { fileTileKey } from '../../../ui/RemoveTileButton';
import { SectionHeader } from '../../../ui/SectionHeader';
import { Toolbar } from '../../../ui/Toolbar';
import { UploadLabel } from '../../../ui/UploadLabel';
import { withFiles } from '../BatchForm';
import { BATCH_TEMPLATE_CONCURRENCY, batchMaterialLabel, batchModeLabel } from '../BatchKind';
import type { BatchPageState } from '../useBatchPage';
import { BatchMatching } from './BatchMatching';
import styles from './BatchMaterials.module.css';
import pageStyles from './BatchPage.module.css';
import { ChoiceCards } from './ChoiceCards';
import { FileThumbnail } from './FileThumbnail';

const KINDS = [
  { value: 'detail', note: '按商品图批量生成详情页方案' },
  { value: 'video', note: '按视频脚本文案创建多个视频任务' },
] as const;

const LINE_HINTS = {
  detail: `上传多少个${batchMaterialLabel.detail}就创建多少条线路`,
  video: '每个视频脚本创建一条线路，依次使用参考图',
};

export function BatchMaterials({ page, isKindFixed }: { page: BatchPageState; isKindFixed: boolean }) {
  const { kind, businessMode, files } = page.form;
  const [first] = files;
  const title = kind === 'video' ? '上传参考图' : '上传商品图';
  const choose = (chosen: File[]) => page.changeMaterials((form) => withFiles(form, chosen));
  const counters = { 已上传: files.length, 线路: page.lineCount, 并发: BATCH_TEMPLATE_CONCURRENCY };
  return (
    <section className={pageStyles.band}>
      <div className={styles.head}>
        <SectionHeader
          title={kind === 'video' ? '创作设置' : '商品与参考素材'}
          subtitle={page.saveFolder && `本次批量结果将自动保存到：${page.saveFolder}`}
        />
        {!isKindFixed && (
          <Collapsible title="切换批量类型">
            <ChoiceCards
              label="批量类型"
              value={kind}
              choices={KINDS.map((each) => ({ ...each, title: batchModeLabel(each.value, businessMode) }))}
              onChange={page.changeKind}
            />
          </Collapsible>
        )}
      </div>
      <div className={styles.strip}>
        <div className={styles.upload} data-field="photos">
          {/* A choice replaces the photos, which a paste by mistake must not do. */}
          <DropArea
            label={title}
            multiple
            takesPastes={!first}
            onFiles={choose}
            onClear={first && (() => choose([]))}
          >
            <UploadLabel>
              {title}
              {kind === 'video' && !first && <span className={pageStyles.tag}>必填</span>}
            </UploadLabel>
            {first && <span>已选择 {files.length} 个文件</span>}
            <span className={first && styles.name}>{first ? first.name : LINE_HINTS[kind]}</span>
          </DropArea>
          <p className={styles.counters}>
            {Object.entries(counters).map(([label, count]) => (
              <span key={label}>
                {label} <b>{count}</b>
              </span>
            ))}
          </p>
        </div>
        {first && (
          // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it
          <section className={styles.previews} aria-label="已选商品与参考图" tabIndex={0}>
            <Toolbar label="逐张删除" className={styles.tiles}>
              {files.map((file, index) => (
                <FileThumbnail
                  key={fileTileKey(file)}
                  file={file}
                  label={`${index + 1}. ${file.name}`}
                  large
                  onRemove={page.removePhoto}
                />
              ))}
            </Toolbar>
          </section>
        )}
      </div>
      {kind === 'detail' && (
        <BatchMatching
          form={page.form}
          onChange={page.changeMaterials}
          onModeChange={(matchMode) => page.changeDraft({ matchMode })}
        />
      )}
    </section>
  );
}
