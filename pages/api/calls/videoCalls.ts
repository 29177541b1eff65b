import type { TolmoVideoJob } from '../../../contracts/video/videoJob';
import type { ServiceConnection } from '../transport/ServiceConnection';

const envelopeKept = { unwrap: false } as const;

export const videoCalls = (service: ServiceConnection) => ({
  fetchVideoCapabilities: () => service.get('/client/video/capabilities', envelopeKept),
  getTolmoVideoJob: (id: string) =>
    service.get(`/client/video/tolmo/${encodeURIComponent(id)}`, envelopeKept) as Promise<TolmoVideoJob>,
});
