import { channel } from './channel';

/** A template as it stands in the account's file: pages give it its meaning. */
export type StoredTemplate = Record<string, unknown>;

export const templateChannels = {
  listTemplates: channel<(accountScope: string) => StoredTemplate[]>('template-list'),
  saveTemplate:
    channel<(template: StoredTemplate, accountScope: string) => StoredTemplate[]>('template-save'),
  replaceTemplates:
    channel<(templates: StoredTemplate[], accountScope: string) => StoredTemplate[]>('template-replace-all'),
  deleteTemplate: channel<(id: string, accountScope: string) => StoredTemplate[]>('template-delete'),
};
