import type { AccountSession } from '../api/AccountSession';
import {
  type AccountScope,
  accountScopeOf,
  isCurrentAccountScope,
  scopedStorageKey,
} from '../base/accountScope';
import { type KeptWorkspace, workspace } from './navigation';

/** An unreadable value may hold paid requests, so it counts as pending. */
function holdsPendingRecords(key: string): boolean {
  try {
    const text = localStorage.getItem(key);
    if (!text) return false;
    const stored: unknown = JSON.parse(text);
    return !(Array.isArray(stored) && stored.length === 0);
  } catch {
    return true;
  }
}

/** Pose pages with unfinished requests. They are mounted hidden, because only the page resumes them. */
export function legacyPosePendingWorkspaces(session: AccountSession, scope: AccountScope): KeptWorkspace[] {
  if (!isCurrentAccountScope(scope) || accountScopeOf(session) !== scope.accountScope) return [];
  return (['domestic', 'crossBorder'] as const)
    .filter((mode) =>
      holdsPendingRecords(scopedStorageKey(`orvx.pose_generation.legacy.pending.v1:${mode}`, scope)),
    )
    .map((businessMode) => workspace({ businessMode, page: 'pose_generation' }));
}
