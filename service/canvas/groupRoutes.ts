/*
 * Manages named groups of nodes on a canvas. Reading leaves the revision alone, while creating,
 * renaming and deleting go through the revision check. A group stores node ids only, so deleting
 * one leaves its nodes in place.
 */
import type { Route } from '../http/Call';
import { fields, text } from '../http/read';
import { Refusal } from '../http/refusals';
import { entryOf, newId } from './Canvas';
import { canvasRoute, changeRoute } from './canvasRoute';

const MOST_MEMBERS = 200;
const LONGEST_TITLE = 200;

function groupTitle(value: unknown): string {
  const title = text(value);
  // Spreading counts code points, so an emoji stored as two UTF-16 units counts as one character.
  if (!title || [...title].length > LONGEST_TITLE) throw new Refusal('badRequest', 'group title');
  return title;
}

export const groupRoutes: Route[] = [
  canvasRoute('GET', '/groups', ({ groups, revision }) => ({ groups: [...groups.values()], revision })),
  changeRoute('POST', '/groups', ({ nodes, groups }, { body }) => {
    const members = (Array.isArray(body.node_ids) ? body.node_ids : []).map((id) => entryOf(nodes, id).id);
    // Unknown nodes were refused by the lookup above. Here 1 to 200 distinct members pass, while
    // naming a node twice is refused.
    if (members.length === 0 || members.length > MOST_MEMBERS || new Set(members).size < members.length)
      throw new Refusal('badRequest', 'group members');
    // The title is checked while this object is built, before the group is stored, so a refusal
    // changes nothing.
    const group = {
      id: newId('group'),
      title: groupTitle(body.title),
      node_ids: members,
      bbox: fields(body.bbox),
    };
    groups.set(group.id, group);
    return { group };
  }),
  changeRoute('PATCH', '/groups/:groupId', ({ groups }, { body, params }) => ({
    group: Object.assign(entryOf(groups, params.groupId), { title: groupTitle(body.title) }),
  })),
  changeRoute('DELETE', '/groups/:groupId', ({ groups }, { params }) => ({
    deleted: groups.delete(entryOf(groups, params.groupId).id),
  })),
];
