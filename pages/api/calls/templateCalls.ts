import type { PlainRecord } from '../../../contracts/values/records';
import type { ServiceConnection } from '../transport/ServiceConnection';

const strict = { strict: true };
const templatePath = (id: string) => `/client/templates/${encodeURIComponent(id)}`;

/** The account's prompt templates. Callers read the fields of the replies. */
export const templateCalls = (service: ServiceConnection) => ({
  listTemplates: () => service.get('/client/templates', strict),
  createTemplate: (template: PlainRecord) => service.post('/client/templates', template, strict),
  updateTemplate: (id: string, changes: PlainRecord) =>
    service.send('PATCH', templatePath(id), changes, strict),
  deleteTemplate: (id: string) => service.send('DELETE', templatePath(id), undefined, strict),
  syncTemplates: (request: PlainRecord) => service.post('/client/templates/sync', request, strict),
});
