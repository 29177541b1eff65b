import styles from './FactGrid.module.css';

export interface Fact {
  label: string;
  value: string;
  /** For balances. */
  large?: boolean;
  /** Takes the rest of its row. */
  wide?: boolean;
}

/** Labelled values in rows of six, divided by hairlines. */
export function FactGrid({ rows }: { rows: readonly (readonly Fact[])[] }) {
  return (
    <div className={styles.grid}>
      {rows.map((facts) => (
        <dl key={facts[0]?.label}>
          {facts.map(({ label, value, large, wide }) => (
            <div key={label} className={wide ? styles.wide : undefined}>
              <dt>{label}</dt>
              <dd>{large ? <PointsFigure label={value} /> : value}</dd>
            </div>
          ))}
        </dl>
      ))}
    </div>
  );
}

/** A points label such as "12.5 点" with its number large. */
export function PointsFigure({ label }: { label: string }) {
  const [number, unit] = label.split(' ');
  return (
    <span className={styles.figure}>
      <b>{number}</b> {unit}
    </span>
  );
}
