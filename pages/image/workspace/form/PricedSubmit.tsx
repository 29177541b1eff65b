import type { ApiClient } from '../../../api/ApiClient';
import { useFeaturePermissions, useServerQuoteEstimate } from '../../../api/serverQuote';
import { SubmitActionButton } from '../../../forms/SubmitActionButton';
import {
  estimatedPointsForPage,
  submitCostLabelForPage,
  submitLabelWithCost,
} from '../../../forms/submitCost';
import { runtimeFailure, type TaskRuntime } from '../../../tasks/records/TaskRuntime';
import { StatusLine } from '../../../ui/StatusLine';
import { type FormField, selectedValue } from './FormField';
import { formQuoteRequest } from './formQuoteRequest';
import type { FormContext } from './sharedFields';

export interface PricedSubmitProps extends FormContext {
  apiClient: ApiClient;
  loggedIn: boolean;
  runtime: TaskRuntime;
}

/** The button of a legacy request with its cost: the service's quote where the account gets one, else the default. */
export function PricedSubmit(props: PricedSubmitProps & { formId: string; fields: readonly FormField[] }) {
  const { apiClient, page, imageModel, videoModel, runtime, fields } = props;
  const duration = selectedValue(fields, '视频时长') ?? '6';
  const resolution = selectedValue(fields, '分辨率') ?? '4K';
  const request = formQuoteRequest(props, {
    duration,
    resolution,
    ratio: selectedValue(fields, '比例') ?? '1:1',
  });
  const permissions = useFeaturePermissions(apiClient, props.loggedIn);
  const quote = useServerQuoteEstimate(
    apiClient,
    permissions,
    page === 'video' ? 'video' : 'image',
    request.model,
    [request],
  );
  const estimate = estimatedPointsForPage(page, videoModel, duration, resolution, imageModel);
  const cost = quote.enabled ? quote.label : submitCostLabelForPage(page, estimate, imageModel);
  return (
    <>
      <StatusLine message={runtimeFailure(runtime)} />
      <SubmitActionButton
        form={props.formId}
        label={submitLabelWithCost('开始生成', cost)}
        runtime={runtime}
      />
    </>
  );
}
