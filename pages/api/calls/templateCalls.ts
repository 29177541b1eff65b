import type { PlainRecord } from '../../../contracts/values/records';
import type { ServiceConnection } from '../transport/ServiceConnection';

const templatePath = (id: string) => `/client/templates/${encodeURIComponent(id)}`;

/** The account's prompt templates. Replies are returned unchecked. */
export const templateCalls = (service: ServiceConnection) => ({
  listTemplates: () => service.get('/client/templates'),
  createTemplate: (template: PlainRecord) => service.post('/client/templates', template),
  updateTemplate: (id: string, changes: PlainRecord) => service.send('PATCH', templatePath(id), changes),
  deleteTemplate: (id: string) => service.send('DELETE', templatePath(id)),
  syncTemplates: (request: PlainRecord) => service.post('/client/templates/sync', request),
});
