import { X } from 'lucide-react';
import { useState } from 'react';
import { twoDigits } from '../../../contracts/values/twoDigits';
import { Button } from '../../ui/Button';
import { IconButton } from '../../ui/IconButton';
import { onFirstClick } from '../../ui/onFirstClick';
import { Picture } from '../../ui/Picture';
import { materialTitle } from '../imageMaterials';
import styles from './GarmentRows.module.css';

const MAX_QUANTITY = 100;

interface QuantityInputProps {
  label: string;
  value: number | undefined;
  disabled: boolean;
  /** Called without a quantity when the field was emptied. */
  onChange: (quantity?: number) => void;
  onInvalid?: () => void;
}

/** Passes on whole numbers in range only; other text stays in the field until it loses the focus. */
function QuantityInput({ label, value, disabled, onChange, onInvalid }: QuantityInputProps) {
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
        else onInvalid?.();
      }}
    />
  );
}

interface AllQuantitiesProps {
  quantities: readonly number[];
  disabled: boolean;
  onChange: (quantity: number) => void;
}

/** Sets every quantity while the user types. */
function LiveQuantity({ quantities: [first, ...others], disabled, onChange }: AllQuantitiesProps) {
  return (
    <>
      统一张数
      <QuantityInput
        label="统一张数"
        value={others.every((quantity) => quantity === first) ? first : undefined}
        disabled={disabled}
        onChange={(quantity) => quantity !== undefined && onChange(quantity)}
      />
      <span className={styles.unit}>张 / 款</span>
    </>
  );
}

/** Sets every quantity when the user presses its button. */
function AppliedQuantity({ disabled, onChange }: AllQuantitiesProps) {
  const [quantity, setQuantity] = useState<number | undefined>(1);
  return (
    <>
      统一数量
      <QuantityInput
        label="统一数量"
        value={quantity}
        disabled={disabled}
        onChange={setQuantity}
        onInvalid={() => setQuantity(undefined)}
      />
      张
      <Button
        look="quiet"
        size="small"
        disabled={disabled || quantity === undefined}
        onClick={() => quantity !== undefined && onChange(quantity)}
      >
        应用到全部
      </Button>
    </>
  );
}

const PAGES = {
  outfit_batch: {
    region: '衣服素材',
    heading: '衣服素材',
    list: undefined,
    noun: '衣服',
    AllQuantities: LiveQuantity,
  },
  pose_generation: {
    region: '服装图输入',
    heading: '服装',
    list: '服装图片与生成数量',
    noun: '服装图',
    AllQuantities: AppliedQuantity,
  },
};

interface GarmentRowsProps {
  page: keyof typeof PAGES;
  garments: readonly { id: string; name: string; previewUrl: string; quantity: number }[];
  disabled: boolean;
  onQuantity: (id: string, quantity: number) => void;
  onAllQuantities: (quantity: number) => void;
  onRemove: (id: string) => void;
}

/** The garments of a batch, each with its number of pictures. */
export function GarmentRows({
  page,
  garments,
  disabled,
  onQuantity,
  onAllQuantities,
  onRemove,
}: GarmentRowsProps) {
  if (garments.length === 0) return null;
  const { region, heading, list, noun, AllQuantities } = PAGES[page];
  return (
    <section aria-label={region}>
      <div className={styles.head}>
        <h2>{heading}</h2>
        {garments.length > 1 && (
          <AllQuantities
            quantities={garments.map(({ quantity }) => quantity)}
            disabled={disabled}
            onChange={onAllQuantities}
          />
        )}
      </div>
      <ol className={styles.rows} aria-label={list} data-field="quantity">
        {garments.map(({ id, name, previewUrl, quantity }, index) => (
          <li key={id} data-material-id={id}>
            <span className={styles.position}>{twoDigits(index + 1)}</span>
            <Picture
              className={styles.thumbnail}
              src={previewUrl}
              alt={`${noun} ${index + 1}：${name}`}
              lazy
            />
            <span className={styles.name} title={name}>
              {materialTitle(name)}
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
                label={`移除${noun} ${name}`}
                disabled={disabled}
                onClick={onFirstClick(() => onRemove(id))}
              />
            </span>
          </li>
        ))}
      </ol>
    </section>
  );
}
