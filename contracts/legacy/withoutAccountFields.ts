import type { PlainRecord } from '../values/records';
import { withoutFields } from './withoutFields';

const ACCOUNT_FIELDS = [
  'actor_user_id',
  'billing_account_id',
  'balance',
  'charged',
  'charged_points',
  'permissions',
];

/** The service takes identity and billing from the login, never from a body. `more` names further fields to drop. */
export const withoutAccountFields = (request: PlainRecord, ...more: string[]): PlainRecord =>
  withoutFields(request, [...ACCOUNT_FIELDS, ...more]);
