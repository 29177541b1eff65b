import { useLegacyImageRecovery } from '../tasks/recovery/useLegacyImageRecovery';
import type { SignedInService } from './services/SignedInService';
import { useFetchingAhead } from './services/useFetchingAhead';
import { useOpenOrdersNote } from './services/useOpenOrdersNote';
import { useOpenRequests } from './services/useOpenRequests';
import { useOrderReports } from './services/useOrderReports';
import { useOutsideAgents } from './services/useOutsideAgents';
import { useQuotaEvents } from './services/useQuotaEvents';
import { useTemplateSync } from './services/useTemplateSync';

/** Keep sorted. */
export const signedInServices: Readonly<Record<string, SignedInService>> = {
  useFetchingAhead,
  useImageRecovery: ({ client, session }) => useLegacyImageRecovery(client, session),
  useOpenOrdersNote,
  useOpenRequests,
  useOrderReports,
  useOutsideAgents,
  useQuotaEvents,
  useTemplateSync,
};
