import type { Desktop } from '../../desktop/Desktop';

const readingMethods = ['GET', 'HEAD', 'OPTIONS'];

/**
 * Whatever does more than read may cost points. It leaves this computer only when the page's record of it would
 * outlive a power cut; a disk that can't keep it stops the request.
 */
export async function recordsSaved({ storage }: Pick<Desktop, 'storage'>, method: string): Promise<void> {
  if (!readingMethods.includes(method.toUpperCase())) await storage.saved();
}
