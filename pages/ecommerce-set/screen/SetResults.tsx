import { Download, X } from 'lucide-react';
import { imageSetModeLabel } from '../../../contracts/ecommerce-set/setModes';
import { isLocalPreviewAsset } from '../../../contracts/values/localReferences';
import { useSelector } from '../../base/useSelector';
import { SAVE_AGAIN_HINT } from '../../tasks/saving/saveResults';
import { Button } from '../../ui/Button';
import { PictureTile } from '../../ui/PictureTile';
import { saveShownSetImages } from '../records/saveSetResults';
import { setErrorLines, shownSetImages } from '../records/setRecordView';
import type { SetDesigner } from '../state/SetDesigner';
import { Note } from './Note';
import styles from './SetResults.module.css';
import section from './section.module.css';

export function SetResults({ designer }: { designer: SetDesigner }) {
  const { results, spec, isSaving } = useSelector(designer.store, ({ results, spec, isSaving }) => ({
    results,
    spec,
    isSaving,
  }));
  const images = shownSetImages(results);
  return (
    <section className={styles.results} aria-label="生成结果">
      <div className={section.head}>
        <h2>生成结果</h2>
        {spec && (
          <Note>{`原任务：${spec.resolution} · ${spec.count} 张 · ${imageSetModeLabel(spec.mode)}`}</Note>
        )}
        {images.length > 0 && (
          <Button
            look="quiet"
            size="small"
            icon={Download}
            className={section.action}
            disabled={isSaving}
            onClick={() => saveShownSetImages(designer, images)}
          >
            批量下载
          </Button>
        )}
      </div>
      {images.length === 0 ? (
        <p className={styles.none}>暂无生成结果</p>
      ) : (
        <div className={styles.strip}>
          {images.map((image) => (
            <PictureTile
              key={image.number}
              src={image.url}
              alt={`生成结果 ${image.number}`}
              actions={[
                {
                  label: '下载单张',
                  tooltip: isLocalPreviewAsset(image.url) ? SAVE_AGAIN_HINT : undefined,
                  disabled: isSaving,
                  onClick: () => saveShownSetImages(designer, [image]),
                },
              ]}
            />
          ))}
        </div>
      )}
      <ul className={styles.errors}>
        {setErrorLines(results).map((line) => (
          <li key={line}>
            <X aria-hidden />
            {line}
          </li>
        ))}
      </ul>
    </section>
  );
}
