/** What decides the kind of start, read once and never changed. */
export interface StartFlags {
  /** Address of a page server; empty when there is none. */
  devServerUrl: string;
  isDev: boolean;
  /** The separately packaged review build. */
  isInstalledV6Dev: boolean;
  isolatedCanvasPreview: boolean;
  /** Untrimmed, as the window title takes it; pages receive it trimmed. */
  clientEditionLabel: string;
}

export type Environment = Record<string, string | undefined>;

export interface StartSurroundings {
  packaged: boolean;
  platform: string;
  applicationName: string;
  environment: Environment;
}

export function readStartFlags(start: StartSurroundings): StartFlags {
  const devServerUrl = start.environment.ORVX_DEV_SERVER_URL ?? '';
  const profile = start.environment.ORVX_DEV_PROFILE;
  const isDev = !start.packaged || devServerUrl !== '';
  const isInstalledV6Dev =
    start.packaged && start.platform === 'darwin' && start.applicationName === 'Orvanta V6 开发版';
  const isolatedCanvasPreview = isDev && profile === 'canvas-20260926';

  let clientEditionLabel = isDev ? '开发版' : '正式版';
  if (isInstalledV6Dev || (isDev && profile === 'v6')) clientEditionLabel = ' V6 开发版';
  if (isolatedCanvasPreview) clientEditionLabel = '画布验收版';

  return { devServerUrl, isDev, isInstalledV6Dev, isolatedCanvasPreview, clientEditionLabel };
}
