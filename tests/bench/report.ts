/*
 * Turns one comparison into a row of medians and verdicts, then into padded text. `summarize` does
 * the arithmetic and `tableLine` only formats it, with the same column widths as `tableHead`.
 */
import { type Comparison, quantile } from './inTurn';

export interface Aim {
  name: string;
  unit: 'ms' | 'MB';
  goal: number;
  limit: number;
}

/** One line of the table. The ratio is the median of the rounds' ratios, and the spread is their middle half. */
export function summarize({ name, unit, goal, limit }: Aim, { label, floors, clients }: Comparison) {
  // Pairs by round: floors 100 and 200 with clients 120 and 220 give 1.2 and 1.1, so a median of
  // 1.15.
  const ratios = clients.map((taken, round) => taken / (floors[round] ?? Number.NaN));
  const ratio = quantile(ratios, 0.5);
  return {
    name: label ? `${name}: ${label}` : name,
    unit,
    floor: quantile(floors, 0.5),
    client: quantile(clients, 0.5),
    ratio,
    spread: [quantile(ratios, 0.25), quantile(ratios, 0.75)],
    rounds: ratios.length,
    goal,
    goalMet: ratio <= goal,
    limit,
    limitMet: ratio <= limit,
  };
}

/**
 * The eighth column has no width, so it gets no padding.
 */
const WIDTHS = [24, 11, 11, 8, 13, 8, 13];
const line = (...cells: string[]) => cells.map((cell, column) => cell.padEnd(WIDTHS[column] ?? 0)).join('');

export const tableHead = line('', 'floor', 'client', 'median', 'middle half', 'rounds', 'goal', 'limit');

export function tableLine(row: ReturnType<typeof summarize>): string {
  const amount = (value: number) => `${value.toFixed(value < 10 ? 2 : value < 100 ? 1 : 0)} ${row.unit}`;
  // The verdict rests on the unrounded ratio: 1.2501 prints as 1.250 and still misses a goal of
  // 1.25.
  const verdict = (bound: number, isMet: boolean) => `${bound.toFixed(2)} ${isMet ? 'met' : 'MISSED'}`;
  return line(
    row.name,
    amount(row.floor),
    amount(row.client),
    row.ratio.toFixed(3),
    row.spread.map((ratio) => ratio.toFixed(2)).join('-'),
    String(row.rounds),
    verdict(row.goal, row.goalMet),
    verdict(row.limit, row.limitMet),
  );
}
