import { createStore } from 'zustand/vanilla';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import { nowText } from '../../../contracts/values/stamps';
import { type Message, noMessage, type Tone } from '../../ui/Tone';
import type { PackageProductRow } from './PackageProductRow';
import type { LegacyPackageView } from './runLegacyPackage';

const MAX_LOG_LINES = 80;

interface ProgressState {
  readonly message: Message;
  /** Newest first. */
  readonly log: readonly { readonly id: number; readonly text: string }[];
  /** Of the legacy engine's last run. */
  readonly rows: readonly PackageProductRow[];
}

/** The status line, and the log and matrix of the legacy engine. A run goes on while its page is hidden. */
export class PackageProgress {
  private readonly store = createStore<ProgressState>(() => ({ message: noMessage, log: [], rows: [] }));

  private runs = 0;

  getState = this.store.getState;
  subscribe = this.store.subscribe;

  tell(text: string, tone: Tone = 'neutral'): void {
    this.store.setState({ message: { text, tone } });
  }

  showFailure = (error: unknown): void => this.store.setState({ message: failureMessage(error) });

  /** The view of a new run. What earlier runs still report is dropped, since their rows can have the same ids. */
  begin(rows: readonly PackageProductRow[]): LegacyPackageView {
    const run = ++this.runs;
    const isNewest = () => run === this.runs;
    this.store.setState({ rows, log: [], message: noMessage });
    return {
      log: (text, tone) => isNewest() && this.log(text, tone),
      showFolder: (id, outputDir) => isNewest() && this.changeRow(id, (row) => ({ ...row, outputDir })),
      showCell: (id, step, cell) =>
        isNewest() && this.changeRow(id, (row) => ({ ...row, cells: { ...row.cells, [step]: cell } })),
    };
  }

  clearRows(): void {
    this.store.setState({ rows: [], message: noMessage });
  }

  private log(text: string, tone: Tone): void {
    this.store.setState(({ log }) => {
      const line = { id: (log[0]?.id ?? 0) + 1, text: `${nowText()}  ${text}` };
      return { message: { text, tone }, log: [line, ...log].slice(0, MAX_LOG_LINES) };
    });
  }

  private changeRow(id: string, change: (row: PackageProductRow) => PackageProductRow): void {
    this.store.setState(({ rows }) => ({ rows: rows.map((row) => (row.id === id ? change(row) : row)) }));
  }
}
