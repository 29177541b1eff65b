import { X } from 'lucide-react';
import { useState } from 'react';
import { IconButton } from '../../ui/IconButton';
import { Picture } from '../../ui/Picture';
import styles from './GarmentRows.module.css';

const MAX_QUANTITY = 100;

interface QuantityInputProps {
  label: string;
  value: number | undefined;
  disabled: boolean;
  /** Called without a quantity when the field was emptied. */
  onChange: (quantity?: number) => void;
}

/** Passes on whole numbers in range only; other text stays in the field until it loses the focus. */
function QuantityInput({ label, value, disabled, onChange }: QuantityInputProps) {
  const [typed, setTyped] = useState<string | null>(null);
  return (
    <input
      type="number"
      className={styles.quantity}
      aria-label={label}
      min={0}
      max={MAX_QUANTITY}
      step={1}
      disabled={disabled}
      value={typed ?? value ?? ''}
      onBlur={() => setTyped(null)}
      onChange={({ currentTarget: { value: text } }) => {
        setTyped(text);
        if (text === '') onChange();
        else if (/^\d+$/.test(text) && Number(text) <= MAX_QUANTITY) onChange(Number(text));
      }}
    />
  );
}

interface GarmentRowsProps {
  garments: readonly { id: string; name: string; previewUrl: string; quantity: number }[];
  disabled: boolean;
  onQuantity: (id: string, quantity: number) => void;
  onAllQuantities: (quantity: number) => void;
  onRemove: (id: string) => void;
}

/** The garments of a batch, each with its number of pictures. */
export function GarmentRows({ garments, disabled, onQuantity, onAllQuantities, onRemove }: GarmentRowsProps) {
  if (garments.length === 0) return null;
  const [first, ...others] = garments.map(({ quantity }) => quantity);
  return (
    <section aria-label="衣服素材">
      <div className={styles.head}>
        <h2>衣服素材</h2>
        {others.length > 0 && (
          <>
            统一张数
            <QuantityInput
              label="统一张数"
              value={others.every((quantity) => quantity === first) ? first : undefined}
              disabled={disabled}
              onChange={(quantity) => quantity !== undefined && onAllQuantities(quantity)}
            />
            <span className={styles.unit}>张 / 款</span>
          </>
        )}
      </div>
      <ol className={styles.rows}>
        {garments.map(({ id, name, previewUrl, quantity }, index) => (
          <li key={id} data-material-id={id}>
            <span className={styles.position}>{String(index + 1).padStart(2, '0')}</span>
            <Picture className={styles.thumbnail} src={previewUrl} alt={`衣服 ${index + 1}：${name}`} lazy />
            <span className={styles.name} title={name}>
              {name}
            </span>
            <QuantityInput
              label={`${name} 的生成数量`}
              value={quantity}
              disabled={disabled}
              onChange={(next = 0) => onQuantity(id, next)}
            />
            <span className={styles.unit}>
              张
              <IconButton
                icon={X}
                size="small"
                label={`移除衣服 ${name}`}
                disabled={disabled}
                onClick={() => onRemove(id)}
              />
            </span>
          </li>
        ))}
      </ol>
    </section>
  );
}
