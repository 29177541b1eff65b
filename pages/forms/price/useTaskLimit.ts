import { use } from 'react';
import { parsePointNumber } from '../../../contracts/values/points';
import { SessionContext } from '../../api/SessionContext';

/** What one task of the signed-in account may cost. Only sub-accounts have a limit. */
export const useTaskLimit = (): number =>
  parsePointNumber(use(SessionContext)?.single_task_point_limit) ?? Number.POSITIVE_INFINITY;
