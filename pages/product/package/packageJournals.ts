import type { BusinessMode } from '../../../contracts/values/businessMode';
import { currentAccountScope } from '../../base/accountScope';
import { readPendingImageRequests } from '../../tasks/generation-v2/imageJournal';
import type { ImageWorkflow } from '../../tasks/generation-v2/imageWorkflows';
import type { PendingImageRequest } from '../../tasks/generation-v2/PendingImageRequest';
import { PACKAGE_STEP_ORDER, PACKAGE_STEP_WORKSPACES, type PackageStep } from './packageSteps';

/** Each step has a runner and a journal of its own. */
export const packageWorkflow = (step: PackageStep): ImageWorkflow => ({
  page: 'product_package',
  workspace: PACKAGE_STEP_WORKSPACES[step],
});

export const readPackageJournals = (businessMode: BusinessMode): PendingImageRequest[] =>
  PACKAGE_STEP_ORDER.flatMap((step) =>
    readPendingImageRequests(businessMode, currentAccountScope(), packageWorkflow(step)),
  );
