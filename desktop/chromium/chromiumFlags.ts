import { existsSync, statfsSync } from 'node:fs';

export interface BrowserStart {
  /** The one origin of all pages, such as http://orvanta.localhost */
  origin: URL;
  port: number;
  /** Folder of the browser's own things, page storage among them. */
  profile: string;
  /** Name of the program's windows for the window manager. */
  name: string;
  size: { width: number; height: number };
  position: { x: number; y: number } | null;
  /** An extra host name that resolves to a local port, trusted by the hash of its certificate's key. */
  mappedHost?: MappedHost | undefined;
  /** For tests: another way in beside the pipe; 0 takes any free port. */
  debuggingPort?: number | undefined;
}

export interface MappedHost {
  name: string;
  port: number;
  spkiHash: string;
}

/** The browser maker's own services. Files that anybody may store with him stay reachable. */
const makerHosts = [
  'google.com',
  '*.google.com',
  '*.googleapis.com',
  '*.gstatic.com',
  '*.gvt1.com',
  '*.gvt2.com',
  'update.microsoft.com',
  'edge.microsoft.com',
].map((name) => `MAP ${name} ~NOTFOUND`);

/** What a browser does beside showing pages, and this program has no use for. */
const features = [
  'AutofillServerCommunication',
  'HttpsUpgrades',
  'MediaRouter',
  'OptimizationHints',
  'SpareRendererForSitePerProcess',
  'Translate',
];

export function chromiumFlags(start: BrowserStart): string[] {
  const { origin, port, mappedHost, debuggingPort, size, position } = start;
  const rules = [
    `MAP ${origin.hostname}:80 127.0.0.1:${port}`,
    ...(mappedHost ? [`MAP ${mappedHost.name}:443 127.0.0.1:${mappedHost.port}`] : []),
    ...makerHosts,
    'EXCLUDE storage.googleapis.com',
  ];
  return [
    `--app=${origin.href}`,
    `--user-data-dir=${start.profile}`,
    // Otherwise in the user's cache folder, where nobody would look for it.
    `--disk-cache-dir=${start.profile}/cache`,
    `--class=${start.name}`,
    `--window-size=${size.width},${size.height}`,
    ...(position ? [`--window-position=${position.x},${position.y}`] : []),
    `--host-resolver-rules=${rules.join(', ')}`,
    `--disable-features=${features.join()}`,
    // Without a process of its own for the network, the first page comes a quarter sooner.
    '--enable-features=NetworkServiceInProcess2',
    // No warning about the other flags, and after a crash no question whether to restore pages.
    '--test-type',
    '--hide-crash-restore-bubble',
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-background-networking',
    '--disable-breakpad',
    '--disable-component-update',
    '--disable-default-apps',
    '--disable-domain-reliability',
    '--disable-extensions',
    '--disable-sync',
    '--disable-pinch',
    '--overscroll-history-navigation=0',
    // Scrolling moves what is drawn. For coloured edges of letters everything in sight would be drawn anew each time.
    '--enable-prefer-compositing-to-lcd-text',
    '--autoplay-policy=no-user-gesture-required',
    // Polling of paid tasks goes on while the window is hidden.
    '--disable-background-timer-throttling',
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
    ...(mappedHost ? [`--ignore-certificate-errors-spki-list=${mappedHost.spkiHash}`] : []),
    ...(debuggingPort === undefined ? [] : [`--remote-debugging-port=${debuggingPort}`]),
    ...systemFlags(),
  ];
}

function systemFlags(): string[] {
  if (process.platform !== 'linux') return [];
  const sharedMemory = statfsSync('/dev/shm', { bigint: true });
  return [
    // The browser refuses to start with its sandbox as root.
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    // The search for a graphics processor that isn't there takes longer than all the rest. WebGL works all the same.
    ...(existsSync('/dev/dri') ? [] : ['--disable-gpu']),
    '--enable-unsafe-swiftshader',
    // Small shared memory, as in containers, would end its graphics.
    ...(sharedMemory.bavail * sharedMemory.bsize < 1n << 30n ? ['--disable-dev-shm-usage'] : []),
    // Under Wayland too, since only X11 lets the window go without a frame.
    ...(process.env.DISPLAY ? ['--ozone-platform=x11'] : []),
  ];
}
