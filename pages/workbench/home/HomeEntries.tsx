import { ArrowUpRight } from 'lucide-react';
import type { ReactNode } from 'react';
import type { PageKey } from '../../../contracts/values/pages';
import { classNames } from '../../ui/classNames';
import edge from '../../ui/edged.module.css';
import styles from './HomeEntries.module.css';

interface HomeEntry {
  key: PageKey;
  label: string;
  description: string;
  look: string | undefined;
  art: ReactNode;
}

const picture = (file: string, alt: string) => (
  <img key={file} src={`showcase/v6/${file}`} alt={alt} draggable={false} />
);

const shots = ['镜头 1 · 正面展示', '镜头 2 · 自然行走', '镜头 3 · 细节收尾'];

const HOME_FEATURE_ENTRIES: readonly HomeEntry[] = [
  {
    key: 'multi_image',
    label: '图片生成',
    description: '参考图或提示词生成',
    look: styles.lead,
    art: picture('product-lead.jpg', '护肤品商拍示意'),
  },
  {
    key: 'outfit_batch',
    label: '批量换装',
    description: '服装随机搭配模特底图',
    look: styles.pair,
    art: [picture('garment-oat.jpg', '服装示意'), picture('model-oat-a.jpg', '模特示意')],
  },
  {
    key: 'ecommerce_set_designer',
    label: '商品套图',
    description: '自定义主图与详情页套图',
    look: styles.set,
    art: ['a', 'b', 'c'].map((name) => picture(`product-${name}.jpg`, `商品套图示意 ${name}`)),
  },
  {
    key: 'canvas',
    label: '创作画布',
    description: '整理素材与编辑画面',
    look: styles.canvas,
    art: [
      picture('model-oat-a.jpg', '画布参考示意'),
      <svg key="arrow" viewBox="0 0 64 20" preserveAspectRatio="xMaxYMid slice" aria-hidden>
        <path d="M4 10h54M52 4l6 6-6 6" />
      </svg>,
      picture('model-neutral.jpg', '画布构图示意'),
    ],
  },
  {
    key: 'video',
    label: '视频生成',
    description: '视频生成、动作迁移、去水印',
    look: styles.video,
    art: picture('outfit.png', '穿搭视频参考封面'),
  },
  {
    key: 'ai_director',
    label: 'Vessa编导台',
    description: '分析素材并生成脚本',
    look: styles.script,
    art: shots.map((shot) => <span key={shot}>{shot}</span>),
  },
];

/** Cards for the six main features. */
export function HomeEntries({ onNavigate }: { onNavigate: (page: string) => void }) {
  return (
    <section className={styles.grid} aria-label="常用功能">
      {HOME_FEATURE_ENTRIES.map(({ key, label, description, look, art }) => (
        <div key={key} className={classNames(edge.edged, styles.entry, look)}>
          {art}
          <button type="button" title={description} onClick={() => onNavigate(key)}>
            <span className={styles.tag}>
              {label}
              <ArrowUpRight aria-hidden />
            </span>
          </button>
        </div>
      ))}
    </section>
  );
}
