import { Picture } from '../../ui/Picture';
import type { AgentAssetRef } from '../conversation/agentAssets';
import styles from './AgentAssetThumb.module.css';

/** Fills the width of its place. The name stands beside it wherever it is used. */
export function AgentAssetThumb({ asset: { kind, url, name } }: { asset: AgentAssetRef }) {
  if (kind === 'image') return <Picture src={url} alt="" ratio="1" lazy className={styles.thumb} />;
  return <video src={url} aria-label={name} muted playsInline preload="metadata" className={styles.thumb} />;
}
