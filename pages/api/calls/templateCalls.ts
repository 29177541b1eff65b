import type { PlainRecord } from '../../../contracts/values/records';
import type { ServiceConnection } from '../transport/ServiceConnection';

const templatePath = (id: string) => `/client/templates/${encodeURIComponent(id)}`;

/** The account's prompt templates. Callers read the fields of the replies. */
export const templateCalls = (service: ServiceConnection) => ({
  listTemplates: () => service.strict.get('/client/templates'),
  createTemplate: (template: PlainRecord) => service.strict.post('/client/templates', template),
  updateTemplate: (id: string, changes: PlainRecord) =>
    service.strict.send('PATCH', templatePath(id), changes),
  deleteTemplate: (id: string) => service.strict.send('DELETE', templatePath(id)),
  syncTemplates: (request: PlainRecord) => service.strict.post('/client/templates/sync', request),
});
