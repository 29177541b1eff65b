import { isHistoryCursor } from '../../../contracts/video/videoToolJob';
import type { ServiceConnection } from '../transport/ServiceConnection';

const TOOLS = '/client/video/tools';
const HIDDEN_WATERMARK = '/api/watermark/hidden';

const limited = { timeoutMs: 30_000 };

interface ToolUpload {
  fileName: string;
  contentType: string;
  size: number;
  kind: string;
}

interface ToolSubmission {
  preparation_id: string;
  tool: string;
  resolution: string;
  client_request_id: string;
}

/** Processing of existing videos. Bodies carry only the named fields; `videoToolJob.ts` reads the replies. */
export const videoToolCalls = (service: ServiceConnection) => ({
  getVideoToolsCapabilities: () => service.get(`${TOOLS}/capabilities`),
  prepareVideoToolsUpload: ({ fileName, contentType, size, kind }: ToolUpload) =>
    service.post(`${TOOLS}/upload/prepare`, { fileName, contentType, size, kind }, limited),
  completeVideoToolsUpload: ({ objectKey }: { objectKey: string }) =>
    service.post(`${TOOLS}/upload/complete`, { objectKey }, limited),
  prepareVideoTool: ({ asset_id, client_request_id }: { asset_id: string; client_request_id: string }) =>
    service.post(`${TOOLS}/prepare`, { asset_id, client_request_id }, limited),
  getVideoToolPreparation: (id: string) => service.get(`${TOOLS}/preparations/${encodeURIComponent(id)}`),
  submitVideoTool: ({ preparation_id, tool, resolution, client_request_id }: ToolSubmission) =>
    service.post(`${TOOLS}/submit`, { preparation_id, tool, resolution, client_request_id }, limited),
  getVideoToolJob: (id: string) => service.get(`${TOOLS}/jobs/${encodeURIComponent(id)}`),
  async listVideoToolJobs(before: number | null = null): Promise<unknown> {
    if (before !== null && !isHistoryCursor(before)) throw new Error('invalid_history_cursor');
    return service.get(`${TOOLS}/jobs?limit=20${before === null ? '' : `&before=${before}`}`);
  },

  queryHiddenWatermark: (link: string, clientRequestId?: string) =>
    service.post(
      `${HIDDEN_WATERMARK}/query`,
      { link, client_request_id: clientRequestId || undefined },
      { unwrap: false, timeoutMs: 120_000 },
    ),
  recoverHiddenWatermark: (clientRequestId: string) =>
    service.get(`${HIDDEN_WATERMARK}/requests/${encodeURIComponent(clientRequestId)}`, {
      unwrap: false,
      timeoutMs: 60_000,
    }),
});
