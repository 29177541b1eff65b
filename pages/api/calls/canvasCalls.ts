import type {
  CanvasDocument,
  CanvasEdge,
  CanvasGroup,
  CanvasListItem,
  CanvasNode,
  CanvasRun,
  CanvasRunReply,
  CanvasWorkspace,
} from '../../../contracts/canvas/CanvasDocument';
import type { CanvasModelRoutes } from '../../../contracts/canvas/CanvasModelRoutes';
import type {
  CanvasNodeChanges,
  CanvasNodeCopy,
  CanvasOperation,
  CanvasSnapshotPatch,
  NewCanvasEdge,
  NewCanvasNode,
} from '../../../contracts/canvas/canvasRequests';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { ServiceConnection } from '../transport/ServiceConnection';

const path = (...parts: string[]): string => ['/client/canvas', ...parts.map(encodeURIComponent)].join('/');

/** Canvases with their nodes, edges, groups and runs. Replies are typed but not checked; callers check them. */
export function canvasCalls(service: ServiceConnection) {
  const send = <Reply = unknown>(method: string, address: string, body?: object) =>
    service.strict.send(method, address, body) as Promise<Reply>;
  const get = <Reply>(address: string) => send<Reply>('GET', address);
  /** Callers judge a run by its own fields. */
  const sendRun = <Reply>(method: string, address: string, body?: object) =>
    service.send(method, address, body) as Promise<Reply>;

  return {
    listCanvases: (limit = 30) => get<{ items?: CanvasListItem[] }>(`${path()}?limit=${limit}`),
    createCanvas: (canvas: { title?: string } = {}) =>
      send<{ id: string; title: string }>('POST', path(), canvas),
    getCanvas: (id: string) => get<CanvasDocument>(path(id)),
    setCanvasCover: (id: string, nodeId: string) => send('POST', path(id, 'cover'), { node_id: nodeId }),
    renameCanvas: (id: string, title: string) => send<CanvasWorkspace>('PATCH', path(id), { title }),
    deleteCanvas: (id: string) => send('DELETE', path(id)),
    duplicateCanvas: (id: string) => send('POST', path(id, 'duplicate'), {}),
    getCanvasCreditUsage: (id: string) => get<unknown>(path(id, 'credit-usage')),
    patchCanvasSnapshot: (id: string, snapshot: CanvasSnapshotPatch) =>
      send<{ revision?: number }>('PATCH', path(id, 'snapshot'), snapshot),

    listCanvasGroups: (id: string) => get<{ groups: CanvasGroup[]; revision: number }>(path(id, 'groups')),
    createCanvasGroup: (id: string, group: Omit<CanvasGroup, 'id'> & CanvasOperation) =>
      send<{ group?: CanvasGroup }>('POST', path(id, 'groups'), group),
    patchCanvasGroup: (id: string, groupId: string, changes: { title: string } & CanvasOperation) =>
      send<{ group?: CanvasGroup }>('PATCH', path(id, 'groups', groupId), changes),
    deleteCanvasGroup: (id: string, groupId: string, request: CanvasOperation) =>
      send<{ deleted?: boolean }>('DELETE', path(id, 'groups', groupId), request),

    createCanvasNode: (id: string, node: NewCanvasNode & CanvasOperation) =>
      send<CanvasNode>('POST', path(id, 'nodes'), node),
    duplicateCanvasNode: (id: string, request: CanvasNodeCopy & CanvasOperation) =>
      send<CanvasNode>('POST', path(id, 'nodes', 'duplicate'), request),
    getCanvasNode: (id: string, nodeId: string) => get<CanvasNode>(path(id, 'nodes', nodeId)),
    patchCanvasNode: (id: string, nodeId: string, changes: CanvasNodeChanges & CanvasOperation) =>
      send<CanvasNode>('PATCH', path(id, 'nodes', nodeId), changes),
    deleteCanvasNode: (id: string, nodeId: string, expectedRevision: number) =>
      send('DELETE', `${path(id, 'nodes', nodeId)}?expected_revision=${expectedRevision}`),

    createCanvasEdge: (id: string, edge: NewCanvasEdge & CanvasOperation) =>
      send<CanvasEdge>('POST', path(id, 'edges'), edge),
    deleteCanvasEdge: (id: string, edgeId: string, expectedRevision: number) =>
      send('DELETE', `${path(id, 'edges', edgeId)}?expected_revision=${expectedRevision}`),

    runCanvasNode: (id: string, nodeId: string, request: CanvasOperation) =>
      sendRun<Partial<CanvasRunReply>>('POST', path(id, 'nodes', nodeId, 'run'), request),
    getCanvasRun: (id: string, runId: string) => sendRun<CanvasRun>('GET', path(id, 'runs', runId)),
    refreshCanvasRun: (id: string, runId: string) =>
      sendRun<CanvasRun>('POST', path(id, 'runs', runId, 'refresh'), {}),
    cancelCanvasRun: (id: string, runId: string) =>
      sendRun<CanvasRun>('POST', path(id, 'runs', runId, 'cancel'), {}),

    /** Without the image models that this client cannot drive. */
    async getCanvasModelRoutes(): Promise<CanvasModelRoutes> {
      const routes = await get<CanvasModelRoutes | null>(path('model-routes'));
      if (!Array.isArray(routes?.image?.models)) throw new UserRefusal('模型清单加载失败');
      const models = routes.image.models
        .filter((model) => model.key !== 'image_vessa3_1')
        .map((model) =>
          model.key === 'image_gpt_2_5' && model.model_revision !== 2 ? { ...model, enabled: false } : model,
        );
      return { ...routes, image: { ...routes.image, models } };
    },
  };
}
