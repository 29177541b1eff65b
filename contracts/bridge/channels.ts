import { bridgeEvent, channel } from './channel';
import type {
  AgentStreamBridgeEvent,
  AgentStreamStartRequest,
  AgentStreamStartResult,
  ApiRequestPayload,
  BridgeHttpResult,
  CachedAssetResult,
  DownloadBinaryResult,
  LocalAssetChanges,
  LocalAssetFilter,
  LocalAssetImportRequest,
  LocalAssetImportResult,
  LocalAssetPageRecord,
  MediaFileResult,
  OutfitDiagnosticEvent,
  ProductPackageFile,
  PublicMediaRequest,
  RefusableResult,
  RememberedLogin,
  SaveGeneratedImagesRequest,
  SaveGeneratedImagesResult,
  SliceGeneratedImageRequest,
  SliceGeneratedImageResult,
  StoredTemplate,
  UpdatePackageRequest,
  UpdatePackageResult,
} from './records';

/** A record whose fields are settled by the work that builds the channel. */
type Later = Record<string, unknown>;

/**
 * Every call that a page can make to the host. The keys are the members of `orvanta`; the texts are the
 * names under which the calls travel.
 */
export const channels = {
  externalAgent: {
    start: channel<(deviceId: string) => Later>('external-agent-start'),
    directories: channel<() => { id: string; name: string }[]>('external-agent-directories'),
    selectDirectory: channel<() => { id: string; name: string } | null>('external-agent-directory-select'),
    revokeDirectory: channel<(id: string) => { ok: true }>('external-agent-directory-revoke'),
  },
  platformAccountSession: {
    bind: channel<(accessToken: string) => RefusableResult>('platform-account-session-bind'),
    clear: channel<() => RefusableResult>('platform-account-session-clear'),
  },
  poseUploadAsset: channel<(request: Later) => Later>('pose-asset-upload'),
  poseDownloadAsset: channel<(request: Later) => Uint8Array>('pose-asset-download'),
  poseDownloadTemplate: channel<(request: Later) => Later>('pose-template-download'),
  poseDownloadMannequin: channel<(request: Later) => Uint8Array>('pose-mannequin-download'),
  poseInspect: channel<(request: Later) => Later>('pose-inspect'),
  poseAssess: channel<(request: Later) => Later>('pose-assess'),
  posePrepareDepth: channel<(request: Later) => Later>('pose-prepare-depth'),
  openExternal: channel<(address: string) => void>('open-external'),
  openPath: channel<(path: string) => void>('open-path'),
  showMediaContextMenu:
    channel<(request: { asset: string; suggestedName?: string }) => void>('show-media-context-menu'),
  hotCollectorExport: channel<(request: Later) => Later>('hot-collector-export'),
  hotCollectorExportContent: channel<(request: Later) => Later>('hot-collector-export-content'),
  setHotCollectorBridgeSession: channel<(session: { accessToken: string }) => RefusableResult>(
    'hot-collector-bridge-session',
  ),
  hotCollectorBridgeStatus: channel<
    () => { running: boolean; host: string; port: number; address: string; error: string }
  >('hot-collector-bridge-status'),
  hotCollectorLocalRequest: channel<
    (request: { method?: string; path: string; body?: unknown }) => BridgeHttpResult
  >('hot-collector-local-request'),
  apiRequest: channel<(request: ApiRequestPayload) => BridgeHttpResult>('api-request'),
  agentStreamStart:
    channel<(request: AgentStreamStartRequest) => AgentStreamStartResult>('agent-stream-start'),
  agentStreamCancel: channel<(request: { streamId: string }) => { ok: boolean }>('agent-stream-cancel'),
  readRememberedLogin: channel<() => RememberedLogin>('remembered-login-read'),
  saveRememberedLogin: channel<(login: RememberedLogin) => { ok: true }>('remembered-login-save'),
  clearRememberedLogin: channel<() => { ok: true }>('remembered-login-clear'),
  downloadBinary:
    channel<(request: { url: string; headers?: Record<string, string> }) => DownloadBinaryResult>(
      'download-binary',
    ),
  downloadUpdatePackage:
    channel<(request: UpdatePackageRequest) => UpdatePackageResult>('download-update-package'),
  saveRemoteMedia: channel<(request: Later) => Later>('save-remote-media'),
  saveVideoToolResult: channel<(request: Later) => Later>('save-video-tool-result'),
  /** Pages hand over the file they picked; the host receives its local path. */
  probeVideoToolFile:
    channel<(path: string) => { fps: number; width: number; height: number; durationSeconds?: number }>(
      'probe-video-tool-file',
    ),
  saveHiddenWatermarkBatch: channel<(request: Later) => Later>('save-hidden-watermark-batch'),
  listTemplates: channel<(accountScope: string) => StoredTemplate[]>('template-list'),
  saveTemplate:
    channel<(template: StoredTemplate, accountScope: string) => StoredTemplate[]>('template-save'),
  replaceTemplates:
    channel<(templates: StoredTemplate[], accountScope: string) => StoredTemplate[]>('template-replace-all'),
  deleteTemplate: channel<(id: string, accountScope: string) => StoredTemplate[]>('template-delete'),
  getDefaultOutputRoot: channel<() => string>('default-output-root'),
  getDefaultCacheRoot: channel<() => string>('default-cache-root'),
  localWatermarkRemove: channel<(request: Later) => Later>('local-watermark-remove'),
  selectDirectory: channel<(currentPath?: string) => string>('select-directory'),
  latestCompletedTask: channel<() => string>('latest-completed-task'),
  diagnosticLog: channel<() => string>('diagnostic-log'),
  outfitDiagnosticEvent: channel<(event: OutfitDiagnosticEvent) => void>('outfit-diagnostic-event'),
  fileUrls: channel<(paths: string[]) => string[]>('file-url-list'),
  localPreviewExists: channel<(asset: string, confirmMissing?: boolean) => boolean>('local-preview-exists'),
  localAssetsRoot: channel<() => string>('local-assets-root'),
  listLocalAssets:
    channel<
      (filter?: LocalAssetFilter) => {
        ok: boolean;
        items: LocalAssetPageRecord[];
        root: string;
        error?: string;
      }
    >('local-assets-list'),
  importLocalAssets:
    channel<(request?: LocalAssetImportRequest) => LocalAssetImportResult>('local-assets-import'),
  updateLocalAsset:
    channel<(changes: LocalAssetChanges) => { ok: boolean; item?: LocalAssetPageRecord; error?: string }>(
      'local-assets-update',
    ),
  deleteLocalAsset:
    channel<(id: string) => { ok: boolean; deleted?: unknown; error?: string }>('local-assets-delete'),
  readLocalAssetFile: channel<(id: string) => MediaFileResult>('local-assets-read-file'),
  readPublicMediaFile: channel<(request: PublicMediaRequest) => MediaFileResult>('read-public-media-file'),
  cacheGeneratedAsset:
    channel<(request: { url: string; baseName?: string }) => CachedAssetResult>('cache-generated-asset'),
  sliceGeneratedImage:
    channel<(request: SliceGeneratedImageRequest) => SliceGeneratedImageResult>('slice-generated-image'),
  saveGeneratedImages:
    channel<(request: SaveGeneratedImagesRequest) => SaveGeneratedImagesResult>('save-generated-images'),
  saveDirectorProject: channel<(request: Later) => Later>('director-project-save'),
  mergeDirectorVideos: channel<(request: Later) => Later>('director-video-merge'),
  productPackagePrepareDirectory: channel<
    (request: { parentDir?: string; folderName?: string }) => { ok: true; outputDir: string }
  >('product-package-prepare-directory'),
  productPackageWriteFiles: channel<
    (request: { outputDir: string; files: ProductPackageFile[] }) => { ok: true; written: string[] }
  >('product-package-write-files'),
  setWindowMode: channel<(mode: 'auth' | 'workspace') => void>('set-window-mode'),
  closeWindow: channel<() => void>('close-window'),
  quitAppForUpdate: channel<() => void>('quit-app-for-update'),
  minimizeWindow: channel<() => void>('minimize-window'),
  toggleMaximizeWindow: channel<() => void>('toggle-maximize-window'),
};

/** What the host tells pages of its own accord. The keys are the members of `orvanta` that subscribe. */
export const bridgeEvents = {
  onAgentStream: bridgeEvent<AgentStreamBridgeEvent>('agent-stream-event'),
  onLocalWatermarkProgress: bridgeEvent<{ requestId: string; bytes: number; total: number }>(
    'local-watermark-progress',
  ),
  onRegisterSuccess: bridgeEvent<{ phone: string }>('register-success'),
  onPasswordSuccess: bridgeEvent<{ scene: string; phone: string }>('password-success'),
  onNavigatePage: bridgeEvent<{ page: string }>('navigate-page'),
};
