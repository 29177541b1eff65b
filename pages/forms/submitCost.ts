/** Stands in place of an estimate. */
export const SETTLEMENT_POINTS_NOTE = '扣点以实际结算为准';
