/*
 * Stores templates per account and answers creations, updates and deletions so that a client can
 * repeat them. Creation is keyed by the client's own id, updates by the revision the client last
 * saw, and deletion only marks the record. The private lookup by owner runs before any lookup by
 * id, so another account's template is reported as unknown.
 */
import { fields, text } from '../http/read';
import { Refusal } from '../http/refusals';
import type { Clock } from '../state/Clock';

type Body = Record<string, unknown>;

const GROUPS = ['main', 'detail', 'video', 'buyer_show', 'hot_clone'];

/**
 * Drops entries that are not texts instead of refusing the request; anything but an array becomes
 * an empty list.
 */
const texts = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((item) => typeof item === 'string') : [];

/** The fields that both a creation and an update carry. */
function readContent(body: Body) {
  const name = text(body.name).trim();
  const payload = fields(body.payload);
  // The name is trimmed first, so one of blanks alone is refused too.
  if (!name) throw new Refusal('badRequest', 'a template needs a name');
  if (Object.values(payload).some((value) => typeof value !== 'string'))
    throw new Refusal('badRequest', 'payload values must be texts');
  const { product, scene, model } = fields(body.asset_urls);
  return {
    name,
    payload,
    asset_scope: texts(body.asset_scope),
    asset_urls: { product: texts(product), scene: texts(scene), model: texts(model) },
    protected_template: body.protected_template === true,
  };
}

interface Template extends ReturnType<typeof readContent> {
  id: string;
  client_template_id: string;
  business_mode: string;
  group: string;
  workspace: string;
  revision: number;
  created_at: string;
  updated_at: string;
  deleted_at: string | null;
}

/** The templates of all accounts. Deleted ones are kept, since clients repeat their deletions. */
export class Templates {
  private readonly all: { owner: number; template: Template }[] = [];
  private readonly clock: Clock;

  constructor(clock: Clock) {
    this.clock = clock;
  }

  list(owner: number): Template[] {
    return this.ownedBy(owner).filter(({ deleted_at }) => !deleted_at);
  }

  /** The same client id again gives the same record. */
  create(owner: number, body: Body, time = this.clock.stamp()): Template {
    const [clientId, mode, group] = [
      text(body.client_template_id),
      text(body.business_mode),
      text(body.group),
    ];
    if (!clientId || !['domestic', 'cross'].includes(mode) || !GROUPS.includes(group))
      throw new Refusal('badRequest', 'client_template_id, business_mode or group is missing or unknown');
    // Deleted records are searched as well, so repeating a creation after the deletion returns the
    // deleted record and makes no new one. The rest of the repeated body is ignored.
    const known = this.ownedBy(owner).find(({ client_template_id }) => client_template_id === clientId);
    if (known) return known;
    // The id counts all accounts' records, deleted ones included: with two stored, the next is
    // `tpl_3`. It stays unique only because records are never removed from the list.
    const template: Template = {
      id: `tpl_${this.all.length + 1}`,
      client_template_id: clientId,
      business_mode: mode,
      group,
      workspace: text(body.workspace),
      ...readContent(body),
      revision: 1,
      created_at: time,
      updated_at: time,
      deleted_at: null,
    };
    this.all.push({ owner, template });
    return template;
  }

  update(owner: number, id: string, body: Body): Template {
    // Looks among the undeleted templates only, so a deleted one cannot be changed.
    const template = named(this.list(owner), id);
    if (body.revision !== template.revision) throw new Refusal('templateOutdated');
    const updated = { revision: template.revision + 1, updated_at: this.clock.stamp() };
    // The content is replaced as a whole: a body without `asset_scope` empties that list.
    // readContent runs before anything is assigned, so a refused body leaves the template and its
    // revision as they were.
    return Object.assign(template, readContent(body), updated);
  }

  delete(owner: number, id: string): void {
    // Searches deleted templates too, so a repeated deletion succeeds, and `??=` keeps the time of
    // the first.
    named(this.ownedBy(owner), id).deleted_at ??= this.clock.stamp();
  }

  private ownedBy(account: number): Template[] {
    return this.all.filter(({ owner }) => owner === account).map(({ template }) => template);
  }
}

function named(templates: Template[], id: string): Template {
  const template = templates.find((candidate) => candidate.id === id);
  if (!template) throw new Refusal('unknownRecord');
  return template;
}
