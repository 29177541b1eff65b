import { FileText } from 'lucide-react';
import { useState } from 'react';
import { Button } from '../Button';
import { ComposerPage } from '../ComposerPage';
import { ImagePreviewDialog } from '../ImagePreviewDialog';
import { LabeledTextareaField } from '../LabeledTextareaField';
import { PictureTile } from '../PictureTile';
import { PointPrice } from '../PointPrice';
import { Waterfall } from '../Waterfall';
import styles from './kit.module.css';

/** Generated, so that the page needs no image files. */
const sample = (hue: number) =>
  `data:image/svg+xml,${encodeURIComponent(
    `<svg xmlns="http://www.w3.org/2000/svg" width="600" height="800"><rect width="600" height="800" fill="hsl(${hue} 30% 78%)"/><circle cx="300" cy="420" r="170" fill="hsl(${hue} 45% 52%)"/></svg>`,
  )}`;
const images = [sample(18), sample(205), sample(80)];

export function PictureStates() {
  const [shown, setShown] = useState<number | null>(null);
  return (
    <section>
      <h2>图片卡</h2>
      <div className={styles.tiles}>
        <PictureTile
          src={images[0]}
          alt="精华瓶"
          onOpen={() => setShown(0)}
          onDismiss={() => {}}
          actions={[
            { label: '查看', onClick: () => setShown(0) },
            { label: '另存为', onClick: () => {} },
          ]}
        />
        <PictureTile src={images[1]} alt="护手霜" selected onOpen={() => setShown(1)} />
        <PictureTile src={images[2]} alt="马克杯" busy="保存中…" />
        <PictureTile alt="生成中" progress={62} />
        <PictureTile alt="卖点.docx" icon={FileText} />
      </div>
      <h2>结果与表单</h2>
      <div className={styles.sheet}>
        <ComposerPage
          label="图片生成"
          composer={<LabeledTextareaField label="画面描述" rows={5} />}
          foot={
            <>
              <PointPrice points="8" />
              <Button look="strong" size="large" wide>
                立即生成图片
              </Button>
            </>
          }
        >
          <Waterfall columnWidth={100} maxColumns={4}>
            {['3 / 4', '1 / 1', '1 / 1', '3 / 4', '4 / 3'].map((ratio, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: a fixed list
              <PictureTile key={index} src={images[index % 3]} alt={`第 ${index + 1} 张`} ratio={ratio} />
            ))}
          </Waterfall>
        </ComposerPage>
      </div>
      <ImagePreviewDialog
        label="生成结果预览"
        title="图片生成"
        images={images}
        index={shown}
        onIndexChange={setShown}
        onClose={() => setShown(null)}
      />
    </section>
  );
}
