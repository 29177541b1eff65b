import { Play } from 'lucide-react';
import type { PageKey } from '../../../contracts/values/pages';
import { classNames } from '../../ui/classNames';
import edge from '../../ui/edged.module.css';
import styles from './FeaturePicture.module.css';
import { type FeatureArt, featureArt } from './featureArt';

const marks = {
  play: (
    <span className={styles.play}>
      <Play aria-hidden />
    </span>
  ),
  subtitle: <span className={styles.subtitle} />,
  corner: <span className={styles.corner} />,
  pattern: <span className={styles.pattern} />,
} satisfies Record<NonNullable<FeatureArt['mark']>, React.ReactNode>;

const address = (file: string) => `showcase/v6/${file}`;

/** References to the preloaded pictures: without them the browser would discard them. */
const held = new Map<string, HTMLImageElement>();

export function fetchFeaturePictures(): void {
  for (const { file } of Object.values(featureArt).flatMap(({ pictures }) => pictures)) {
    if (!held.has(file)) held.set(file, Object.assign(new Image(), { src: address(file) }));
  }
}

/** The picture of a feature. Decorative, since the feature's name is beside it. */
export function FeaturePicture({ page }: { page: PageKey }) {
  const art = featureArt[page];
  if (!art) return null;
  const pictures = art.pictures.map(({ file, position, whole, change }, index) => (
    <span
      // biome-ignore lint/suspicious/noArrayIndexKey: a fixed list, in which a picture may stand twice
      key={index}
      className={classNames(styles.cut, whole && styles.whole, change && styles[change])}
    >
      <img
        src={address(file)}
        alt=""
        decoding="sync"
        style={{ objectPosition: position }}
        draggable={false}
      />
    </span>
  ));
  return (
    <span className={classNames(edge.edged, styles.picture, art.frame && styles[art.frame])} aria-hidden>
      {art.frame === 'chat' ? <span className={styles.answer}>{pictures}</span> : pictures}
      {art.mark && marks[art.mark]}
    </span>
  );
}
