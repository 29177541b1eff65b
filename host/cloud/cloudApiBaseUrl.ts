import type { DevelopmentService } from './developmentService';

/**
 * The service's address without a slash at the end. Without a setting a development start has its own service,
 * and a packaged one has none: the text is empty.
 */
export function cloudApiBaseUrl(
  environment: Record<string, string | undefined>,
  developmentService: DevelopmentService | null,
): string {
  const own = developmentService ? `https://${developmentService.name}` : '';
  return (environment.ORVX_API_BASE_URL?.trim() || own).replace(/\/+$/, '');
}
