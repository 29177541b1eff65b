import { UploadDropCard } from '../../ui/UploadDropCard';
import type { GenerationMode, MaterialRole, Materials } from './GenerationOrder';
import styles from './WorkspacePanels.module.css';

interface MaterialCard {
  role: MaterialRole;
  title: string;
  note: string;
  required?: boolean;
}

const product: MaterialCard = { role: 'product', title: '商品图', note: '必填', required: true };

function materialCards(page: GenerationMode): { cards: MaterialCard[]; hint?: string } {
  if (page === 'video') {
    return {
      cards: [{ role: 'reference', title: '参考图', note: '可多选', required: true }],
      hint: '视频生成只使用参考图链路，支持一次选择多张图片。',
    };
  }
  if (page === 'buyer_show') {
    return {
      cards: [{ role: 'reference', title: '买家秀参考图', note: '选填' }, product],
      hint: '参考图用于判断姿势、场景、光线和拍摄角度；商品图用于保持商品外观和关键细节。',
    };
  }
  return {
    cards: [
      product,
      { role: 'scene', title: '场景图', note: '选填' },
      { role: 'model', title: '模特图', note: '选填' },
    ],
  };
}

interface MaterialUploadPanelProps {
  page: GenerationMode;
  uploads: Materials<File>;
  onFilesChange: (role: MaterialRole, files: File[]) => void;
}

export function MaterialUploadPanel({ page, uploads, onFilesChange }: MaterialUploadPanelProps) {
  const { cards, hint } = materialCards(page);
  return (
    <div className={styles.group}>
      <h3>{page === 'video' ? '参考素材' : '上传素材'}</h3>
      <div className={styles.cards}>
        {cards.map(({ role, ...card }) => (
          <UploadDropCard
            key={role}
            {...card}
            wide={page === 'video'}
            files={uploads[role]}
            onFilesSelected={(files) =>
              onFilesChange(role, page === 'buyer_show' ? files.slice(0, 1) : files)
            }
          />
        ))}
      </div>
      {hint && <p className={styles.note}>{hint}</p>}
    </div>
  );
}
