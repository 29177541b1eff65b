// Installs what the project needs and the machine lacks, and nothing else: packages from the npm registry and,
// on Debian and its kin, programs from the system's packages. Runs on Node.js alone.
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { projectRoot } from './projectRoot.mjs';

/**
 * A program counts as there when one of its names is on the path.
 * @type {{ names: string[], packages: string[], for?: 'display' | 'tests', found?: () => boolean }[]}
 */
const programs = [
  {
    names: ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge'],
    packages: ['chromium', 'chromium-sandbox'],
  },
  { names: ['ffmpeg'], packages: ['ffmpeg'] },
  { names: ['zenity'], packages: ['zenity'] },
  { names: ['openssl'], packages: ['openssl'] },
  { names: ['a Chinese font'], packages: ['fonts-noto-cjk'], found: hasChineseFont },
  { names: ['Xvfb'], packages: ['xvfb'], for: 'display' },
  { names: ['openbox'], packages: ['openbox'], for: 'display' },
  { names: ['xprop'], packages: ['x11-utils'], for: 'tests' },
  { names: ['xdotool'], packages: ['xdotool'], for: 'tests' },
  { names: ['gnome-keyring-daemon'], packages: ['gnome-keyring'], for: 'tests' },
  { names: ['dbus-run-session'], packages: ['dbus'], for: 'tests' },
];

/** @param {{ display?: boolean, tests?: boolean }} [needs] a virtual display; what only tests use */
export function installMissing(needs = {}) {
  requireNodeVersion();
  if (!npmPackagesAreInstalled()) {
    console.log('Installing the npm packages …');
    run('npm', ['install', '--no-audit', '--no-fund'], 'The npm packages could not be installed.');
  }
  // Elsewhere the client itself says which program it lacks.
  if (process.platform !== 'linux') return;
  const missing = programs.filter(
    (program) =>
      (!program.for || needs[program.for]) &&
      !(program.found?.() ?? program.names.some((name) => onPath(name))),
  );
  if (missing.length > 0) installPrograms(missing);
}

function requireNodeVersion() {
  const [major = 0, minor = 0] = process.versions.node.split('.').map(Number);
  if (major < 20 || (major === 20 && minor < 19)) {
    stop(`Orvanta needs Node.js 20.19 or newer; this is ${process.versions.node}.`);
  }
}

/** Compares the lock file with npm's own record of what it has installed. */
function npmPackagesAreInstalled() {
  const record = join(projectRoot, 'node_modules/.package-lock.json');
  if (!existsSync(record)) return false;
  const wanted = JSON.parse(readFileSync(join(projectRoot, 'package-lock.json'), 'utf8')).packages;
  const installed = JSON.parse(readFileSync(record, 'utf8')).packages;
  return Object.entries(wanted).every(
    ([path, entry]) => path === '' || entry.optional || installed[path]?.version === entry.version,
  );
}

/** @param {typeof programs} missing */
function installPrograms(missing) {
  const packages = missing.flatMap((program) => program.packages);
  const names = missing.map((program) => program.names[0]).join(', ');
  if (!onPath('apt-get')) {
    stop(`These programs are missing: ${names}. Install them with your system's package manager.`);
  }
  const install = ['install', '--yes', '--no-install-recommends', ...packages];
  const asRoot = process.getuid?.() === 0 ? [] : ['sudo', '-n'];
  if (asRoot.length > 0 && spawnSync('sudo', ['-n', 'true']).status !== 0) {
    stop(
      `These programs are missing: ${names}. Run this command, then try again:\n\n` +
        `  sudo sh -c "apt-get update && apt-get ${install.join(' ')}"\n`,
    );
  }
  console.log(`Installing ${packages.join(', ')} …`);
  const complaint = "The system's packages could not be installed.";
  for (const step of [['update'], install]) {
    const [command = '', ...rest] = [
      ...asRoot,
      'env',
      'DEBIAN_FRONTEND=noninteractive',
      'apt-get',
      '-qq',
      ...step,
    ];
    run(command, rest, complaint);
  }
}

function hasChineseFont() {
  return Boolean(spawnSync('fc-list', [':lang=zh', 'family'], { encoding: 'utf8' }).stdout?.trim());
}

/** @param {string} program */
function onPath(program) {
  return (process.env.PATH ?? '').split(delimiter).some((folder) => existsSync(join(folder, program)));
}

/**
 * @param {string} command
 * @param {string[]} argv
 * @param {string} complaint
 */
function run(command, argv, complaint) {
  const shell = process.platform === 'win32';
  const { status, error } = spawnSync(command, argv, { cwd: projectRoot, stdio: 'inherit', shell });
  if (status !== 0) stop(`${complaint} ${error?.message ?? ''}`);
}

/**
 * @param {string} message
 * @returns {never}
 */
function stop(message) {
  console.error(message);
  process.exit(1);
}
