import { channel } from './channel';

/** A template as stored in the account's file; the host doesn't interpret it. */
export type StoredTemplate = Record<string, unknown>;

export const templateChannels = {
  listTemplates: channel<(accountScope: string) => StoredTemplate[]>('template-list'),
  saveTemplate:
    channel<(template: StoredTemplate, accountScope: string) => StoredTemplate[]>('template-save'),
  replaceTemplates:
    channel<(templates: StoredTemplate[], accountScope: string) => StoredTemplate[]>('template-replace-all'),
  deleteTemplate: channel<(id: string, accountScope: string) => StoredTemplate[]>('template-delete'),
};
