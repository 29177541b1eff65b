import type { Tone } from '../../ui/Tone';
import section from './section.module.css';

/** One small line of a section. Nothing is drawn without a text. */
export function Note({ children, tone }: { children: string | false | undefined; tone?: Tone }) {
  if (!children) return null;
  return (
    <p className={section.note} data-tone={tone}>
      {children}
    </p>
  );
}
