import type { DevelopmentService } from './developmentService';

/**
 * The service's address without a slash at the end. Without a setting a development start has its own service,
 * and a release the one that it was built for, if any: the text may be empty.
 */
export function cloudApiBaseUrl(
  environment: Record<string, string | undefined>,
  developmentService: DevelopmentService | null,
  releaseService = '',
): string {
  const own = developmentService ? `https://${developmentService.name}` : '';
  return (environment.ORVX_API_BASE_URL?.trim() || releaseService || own).replace(/\/+$/, '');
}
