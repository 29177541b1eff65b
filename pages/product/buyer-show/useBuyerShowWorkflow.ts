import { useRef } from 'react';
import {
  type GenerationRunner,
  useGenerationV2Workflow,
} from '../../tasks/generation-v2/useGenerationV2Workflow';
import type { WorkflowPage } from '../../tasks/generation-v2/WorkflowState';
import type { ProductPageProps } from '../ProductPageProps';
import { type BuyerShowPageKey, buyerShowSliceSpec } from './buyerShowTask';

type BuyerShowWorkflowOptions = Omit<ProductPageProps, 'title'> &
  Pick<WorkflowPage, 'onEvent' | 'onPreview'> & { page: BuyerShowPageKey };

/** The Vessa 3.5 runner of a buyer-show page. It reports the previews of every task. */
export function useBuyerShowWorkflow({ page, ...options }: BuyerShowWorkflowOptions): GenerationRunner {
  return useGenerationV2Workflow({
    ...options,
    pendingWorkflow: { page, workspace: 'buyer_show' },
    draftRevisionRef: useRef(0),
    allTaskPreviews: true,
    prepareResult: buyerShowSliceSpec,
  });
}
