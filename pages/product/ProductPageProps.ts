import type { BusinessMode } from '../../contracts/values/businessMode';
import type { AccountSession } from '../api/AccountSession';
import type { ApiClient } from '../api/ApiClient';

/** What the product pages take from the workbench, which mounts them anew for another account or business mode. */
export interface ProductPageProps {
  title: string;
  businessMode: BusinessMode;
  apiClient: ApiClient;
  session: AccountSession;
}
