import { createStore } from 'zustand/vanilla';
import { nowText } from '../../../contracts/values/stamps';
import { type Message, noMessage, type Tone } from '../../ui/Tone';
import type { PackageCell, PackageProductRow } from './PackageProductRow';
import type { PackageStep } from './packageSteps';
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
export class PackageProgress implements LegacyPackageView {
  private readonly store = createStore<ProgressState>(() => ({ message: noMessage, log: [], rows: [] }));

  getState = this.store.getState;
  subscribe = this.store.subscribe;

  tell(text: string, tone: Tone = 'neutral'): void {
    this.store.setState({ message: { text, tone } });
  }

  begin(rows: readonly PackageProductRow[]): void {
    this.store.setState({ rows, log: [], message: noMessage });
  }

  clearRows(): void {
    this.store.setState({ rows: [], message: noMessage });
  }

  log(text: string, tone: Tone): void {
    this.store.setState(({ log }) => {
      const line = { id: (log[0]?.id ?? 0) + 1, text: `${nowText()}  ${text}` };
      return { message: { text, tone }, log: [line, ...log].slice(0, MAX_LOG_LINES) };
    });
  }

  showFolder(productId: string, outputDir: string): void {
    this.changeRow(productId, (row) => ({ ...row, outputDir }));
  }

  showCell(productId: string, step: PackageStep, cell: PackageCell): void {
    this.changeRow(productId, (row) => ({ ...row, cells: { ...row.cells, [step]: cell } }));
  }

  private changeRow(id: string, change: (row: PackageProductRow) => PackageProductRow): void {
    this.store.setState(({ rows }) => ({ rows: rows.map((row) => (row.id === id ? change(row) : row)) }));
  }
}
