import { Check } from 'lucide-react';
import type { CanvasModelRoute } from '../../../contracts/canvas/CanvasModelRoutes';
import { Tooltip } from '../../ui/Tooltip';
import { modelPriceLabel } from '../models/modelRoutes';
import styles from './ModelList.module.css';

interface ModelListProps {
  models: readonly CanvasModelRoute[];
  currentKey: string | undefined;
  onPick(key: string): void;
}

/** From this length a name may be cut off. */
const LONG_NAME = 12;

export function ModelList({ models, currentKey, onPick }: ModelListProps) {
  return models.map((model) => (
    <Tooltip
      key={model.key}
      text={model.display_name.length > LONG_NAME ? model.display_name : ''}
      side="right"
    >
      <button
        type="button"
        className={styles.row}
        aria-pressed={model.key === currentKey}
        onClick={() => onPick(model.key)}
      >
        <Check aria-hidden />
        <span>{model.display_name}</span>
        <small>{modelPriceLabel(model)}</small>
      </button>
    </Tooltip>
  ));
}
