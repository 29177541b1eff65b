import { existsSync, statfsSync } from 'node:fs';

export interface BrowserStart {
  /** The one origin of all pages, such as http://orvanta.localhost */
  origin: URL;
  port: number;
  /** The browser's profile folder, which includes page storage. */
  profile: string;
  /** Name of the program's windows for the window manager. */
  name: string;
  size: { width: number; height: number };
  position: { x: number; y: number } | null;
  /** An extra host name that resolves to a local port, trusted by the hash of its certificate's key. */
  mappedHost?: MappedHost | undefined;
  /** A DevTools port for tests, in addition to the pipe; 0 takes a free port. */
  debuggingPort?: number | undefined;
}

export interface MappedHost {
  name: string;
  port: number;
  spkiHash: string;
}

/** The browser vendor's background services. Its public file hosting stays reachable. */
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

/** Browser features that this program doesn't need. */
const features = [
  'AutofillServerCommunication',
  // It ignores the stored compiled code of modules, so that every start would compile the pages again.
  'BackgroundResourceFetch',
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
    // Keeps the cache in the profile instead of the user's cache folder.
    `--disk-cache-dir=${start.profile}/cache`,
    `--class=${start.name}`,
    `--window-size=${size.width},${size.height}`,
    ...(position ? [`--window-position=${position.x},${position.y}`] : []),
    `--host-resolver-rules=${rules.join(', ')}`,
    `--disable-features=${features.join()}`,
    // Without a separate network process, the first page loads about 25% sooner.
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
    // Allows composited scrolling: with subpixel text, everything visible is repainted on each scroll.
    '--enable-prefer-compositing-to-lcd-text',
    '--autoplay-policy=no-user-gesture-required',
    // Polling of paid tasks goes on while the window is hidden.
    '--disable-background-timer-throttling',
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
    ...(mappedHost
      ? [
          `--ignore-certificate-errors-spki-list=${mappedHost.spkiHash}`,
          // A proxy doesn't know the host.
          '--no-proxy-server',
        ]
      : []),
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
    // Probing for an absent GPU takes longer than the rest of start-up. WebGL still works.
    ...(existsSync('/dev/dri') ? [] : ['--disable-gpu']),
    '--enable-unsafe-swiftshader',
    // A small /dev/shm, as in containers, would crash rendering.
    ...(sharedMemory.bavail * sharedMemory.bsize < 1n << 30n ? ['--disable-dev-shm-usage'] : []),
    // Under Wayland too, since only X11 lets the window go without a frame.
    ...(process.env.DISPLAY ? ['--ozone-platform=x11'] : []),
  ];
}
