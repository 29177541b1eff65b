import styles from './BatchMaterials.module.css';

interface ChoiceCardsProps<Value> {
  label: string;
  value: Value;
  choices: readonly { value: Value; title: string; note: string }[];
  onChange: (value: Value) => void;
}

export function ChoiceCards<Value extends string>({
  label,
  value,
  choices,
  onChange,
}: ChoiceCardsProps<Value>) {
  return (
    <fieldset className={styles.cards} aria-label={label}>
      {choices.map((choice) => (
        <button
          key={choice.value}
          type="button"
          aria-pressed={choice.value === value}
          onClick={() => onChange(choice.value)}
        >
          <b>{choice.title}</b>
          <small>{choice.note}</small>
        </button>
      ))}
    </fieldset>
  );
}
