import { createStore } from 'zustand/vanilla';
import type { CanvasBox, CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { assertReadable } from '../../api/uploads/assertReadable';
import { beginWait } from '../../base/pressSeries';
import type { LocalAssetItem } from '../../library/localAssets';
import { isNodeBusy } from '../document/canvasNodes';
import { canvasErrorMessage } from '../document/canvasProtocol';
import { nodeBoxOf } from '../geometry/boardGeometry';
import { chooseFile } from '../media/chooseFile';
import { downloadNodeMedia } from '../media/downloadNodeMedia';
import { acceptedMediaKind, expectedMediaKind } from '../media/mediaKinds';
import { assetToFile, nodeAssetRecord, nodeDownloadRecord } from '../media/nodeMedia';
import { saveAssets } from '../media/saveAssets';
import { type MediaKind, uploadCanvasMedia, uploadedPayload } from '../media/uploadCanvasMedia';
import type { CanvasDocumentStore } from './createCanvasDocument';
import { whenOrdered } from './whenOrdered';

export interface NodeMediaState {
  uploadingNodeIds: readonly string[];
  assetPickerNodeId: string | null;
  /** A download or a copy into the library is under way. */
  saving: boolean;
}

interface NodeMediaOptions {
  document: CanvasDocumentStore;
  /** Sets the editor's notice. */
  notify(text: string): void;
  /** Moves the view to a box that is out of sight. */
  reveal(box: CanvasBox): void;
  outputDir(): string;
}

const always = () => true;
const scattered = (start: number): number => start + Math.round(Math.random() * 160);

/** Puts files and library assets into nodes, and saves the media of nodes on this computer. */
export function createNodeMedia({ document, notify, reveal, outputDir }: NodeMediaOptions) {
  const store = createStore<NodeMediaState>(() => ({
    uploadingNodeIds: [],
    assetPickerNodeId: null,
    saving: false,
  }));
  /** By asset id: the node made for a history asset whose upload failed, which a retry uses again. */
  const placements = new Map<string, string>();

  const setUploading = (nodeId: string, isUploading: boolean) =>
    store.setState(({ uploadingNodeIds: ids }) => ({
      uploadingNodeIds: isUploading ? [...ids, nodeId] : ids.filter((id) => id !== nodeId),
    }));

  /** Whether the node's content is about to be replaced. */
  function isAtWork(node: CanvasNode): boolean {
    const { submittingNodeIds, recoveryNodeIds } = document.getState();
    const ids = [...submittingNodeIds, ...recoveryNodeIds, ...store.getState().uploadingNodeIds];
    return ids.includes(node.id) || isNodeBusy(node);
  }

  /** Says so when the node is at work: its paid result would be replaced. */
  function isFree(node: CanvasNode): boolean {
    if (!isAtWork(node)) return true;
    notify('此节点正在处理中，请稍后再放入素材');
    return false;
  }

  async function upload(nodeId: string, readFile: () => Promise<File>, stillWanted: () => boolean) {
    const isCurrent = () => document.isCurrent() && stillWanted();
    const node = document.findNode(nodeId);
    if (!isCurrent() || !node || node.type === 'markdown' || !isFree(node)) return false;
    setUploading(nodeId, true);
    let fallback = '资产读取失败';
    try {
      const file = await readFile();
      fallback = '素材上传失败';
      const kind = acceptedMediaKind(node, file);
      const uploaded = await uploadCanvasMedia(document.apiClient, file, isCurrent, kind);
      const attributes = {
        size: file.size,
        duration_seconds: uploaded.durationSeconds,
        media_type: kind === 'audio' ? kind : undefined,
      };
      const payload = { ...uploadedPayload(file, uploaded, kind), attributes };
      await whenOrdered(document, nodeId);
      // Another editor may have changed the canvas meanwhile, or generated the node.
      await document.reload();
      if (document.findNode(nodeId)?.current_version !== node.current_version)
        throw new UserRefusal('节点内容已更新，素材未放入，请重试');
      if (!(await document.writeNodePayload(nodeId, payload, 'upload')))
        throw new UserRefusal('素材上传成功，但节点未保存，请重试');
      if (isCurrent()) notify('素材已添加');
      return true;
    } catch (error) {
      if (isCurrent()) notify(canvasErrorMessage(error, fallback));
      return false;
    } finally {
      setUploading(nodeId, false);
    }
  }

  const uploadIntoNode = (
    nodeId: string,
    file: File,
    stillWanted: () => boolean = always,
  ): Promise<boolean> => upload(nodeId, async () => file, stillWanted);

  return {
    getState: store.getState,
    subscribe: store.subscribe,
    isAtWork,
    uploadIntoNode,

    openLocalPicker(nodeId: string, kind?: MediaKind): void {
      const node = document.findNode(nodeId);
      if (!document.isCurrent() || !node || node.type === 'markdown' || !isFree(node)) return;
      store.setState({ assetPickerNodeId: null });
      chooseFile(`${kind ?? expectedMediaKind(node)}/*`, (file) => void uploadIntoNode(nodeId, file));
    },

    openAssetPicker: (nodeId: string) => store.setState({ assetPickerNodeId: nodeId }),
    closeAssetPicker: () => store.setState({ assetPickerNodeId: null }),

    placeAssetIntoNode(nodeId: string, asset: LocalAssetItem): Promise<boolean> {
      store.setState({ assetPickerNodeId: null });
      return upload(nodeId, () => assetToFile(asset, document), always);
    },

    /**
     * Puts an asset on the canvas as a new node, and shows it to a user who only waits for it. Throws the text that the
     * history panel shows.
     */
    async placeHistoryAsset(
      asset: LocalAssetItem,
      stillWanted: () => boolean = always,
      isWaiting = beginWait(),
    ): Promise<void> {
      const isCurrent = () => document.isCurrent() && stillWanted();
      const ensureWanted = () => {
        if (!isCurrent()) throw new UserRefusal('操作已取消');
      };
      ensureWanted();
      if (asset.kind !== 'image' && asset.kind !== 'video')
        throw new UserRefusal('这类资产暂不支持放到画布上');
      const file = await assetToFile(asset, document);
      // Before there is a card for it.
      await assertReadable(file);
      ensureWanted();
      const node =
        document.findNode(placements.get(asset.id) ?? null) ??
        (await document.addNode(asset.kind, { x: scattered(240), y: scattered(160) }));
      if (!node) throw new UserRefusal('素材节点未能创建');
      placements.set(asset.id, node.id);
      ensureWanted();
      if (isWaiting()) {
        document.select(node.id);
        reveal(nodeBoxOf(node));
      }
      const isSaved = await uploadIntoNode(node.id, file, stillWanted);
      if (isSaved) placements.delete(asset.id);
      ensureWanted();
      if (!isSaved) throw new UserRefusal('素材节点未能保存，请重试');
    },

    downloadAssets: (assets: readonly LocalAssetItem[], stillWanted: () => boolean = always) =>
      downloadNodeMedia(assets, {
        outputDir: outputDir(),
        isCurrent: () => document.isCurrent() && stillWanted(),
      }),

    async saveNodesMedia(nodes: readonly CanvasNode[], mode: 'download' | 'library'): Promise<void> {
      if (store.getState().saving) return;
      const recordOf = mode === 'download' ? nodeDownloadRecord : nodeAssetRecord;
      const assets = nodes.flatMap((node) => recordOf(node) ?? []);
      if (assets.length === 0) return notify('请选择已有结果的图片或视频节点');
      store.setState({ saving: true });
      try {
        const notice = await saveAssets(assets, mode, {
          outputDir: outputDir(),
          isCurrent: document.isCurrent,
        });
        if (document.isCurrent()) notify(notice);
      } finally {
        store.setState({ saving: false });
      }
    },
  };
}
