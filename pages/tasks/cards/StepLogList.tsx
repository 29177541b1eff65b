import { Check, Circle, X } from 'lucide-react';
import { Ring } from '../../ui/Ring';
import type { TaskRuntime } from '../records/TaskRuntime';
import styles from './StepLogList.module.css';

const signs = {
  pending: <Circle aria-hidden />,
  active: <Ring small />,
  done: <Check aria-hidden />,
  failed: <X aria-hidden />,
};

/** A request's steps with their times. */
export function StepLogList({ runtime: { status, message, logs } }: { runtime: TaskRuntime }) {
  const isStepDetail = logs.some(({ detail }) => detail === message);
  return (
    <div className={styles.log}>
      <ol>
        {logs.map((step) => (
          <li key={step.label} className={styles[step.status]}>
            {signs[step.status]}
            <b>{step.label}</b>
            <time>{step.time}</time>
            {step.detail && <p>{step.detail}</p>}
          </li>
        ))}
      </ol>
      {message && !isStepDetail && (
        <p className={status === 'failed' ? styles.trouble : undefined}>{message}</p>
      )}
    </div>
  );
}
