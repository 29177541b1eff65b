import { useEffect } from 'react';
import { reportTasks } from '../../tasks/cards/reportTasks';
import type { SignedInService } from './SignedInService';

/** Announces how orders go on, whichever page is shown. */
export const useOrderReports: SignedInService = () => useEffect(reportTasks, []);
