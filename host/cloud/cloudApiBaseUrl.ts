import type { DevelopmentService } from './developmentService';

/**
 * The service's address without a trailing slash: the setting, else the one built into a release, else the practice
 * service. May be empty.
 */
export function cloudApiBaseUrl(
  environment: Record<string, string | undefined>,
  developmentService: DevelopmentService | null,
  releaseService = '',
): string {
  const own = developmentService ? `https://${developmentService.name}` : '';
  return (environment.ORVX_API_BASE_URL?.trim() || releaseService || own).replace(/\/+$/, '');
}
