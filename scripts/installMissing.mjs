// Installs what the machine lacks: npm packages and, on Debian and its kin, programs. Needs only Node.js itself.
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { projectRoot } from './projectRoot.mjs';
import { runQuietly } from './runQuietly.mjs';

/** @typedef {{ display?: boolean, tests?: boolean, wine?: boolean }} Needs */

/**
 * A program counts as there when one of its names is on the path.
 * @type {{ names: string[], packages: string[], for?: keyof Needs, found?: () => boolean }[]}
 */
const programs = [
  {
    names: ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge'],
    packages: ['chromium', 'chromium-sandbox'],
  },
  { names: ['ffmpeg'], packages: ['ffmpeg'] },
  { names: ['zenity'], packages: ['zenity'] },
  { names: ['a Chinese font'], packages: ['fonts-noto-cjk'], found: () => hasFontFor(':lang=zh') },
  // For the texts that the service writes.
  {
    names: ['an emoji font'],
    packages: ['fonts-noto-color-emoji'],
    found: () => hasFontFor(':lang=und-zsye'),
  },
  { names: ['Xvfb'], packages: ['xvfb'], for: 'display' },
  { names: ['openbox'], packages: ['openbox'], for: 'display' },
  { names: ['xprop'], packages: ['x11-utils'], for: 'tests' },
  { names: ['xdotool'], packages: ['xdotool'], for: 'tests' },
  { names: ['gnome-keyring-daemon'], packages: ['gnome-keyring'], for: 'tests' },
  { names: ['dbus-run-session'], packages: ['dbus'], for: 'tests' },
  { names: ['wine'], packages: ['wine', 'wine64'], for: 'wine' },
  { names: ['ld'], packages: ['binutils'], for: 'wine' },
];

/** @param {Needs} [needs] a virtual display; what only tests use; what runs Windows programs */
export async function installMissing(needs = {}) {
  const [major = 0, minor = 0] = process.versions.node.split('.').map(Number);
  if (major < 20 || (major === 20 && minor < 19)) {
    stop(`Orvanta needs Node.js 20.19 or newer; this is ${process.versions.node}.`);
  }
  // Elsewhere the client itself says which program it lacks.
  const missing = process.platform !== 'linux' ? [] : programs.filter((program) => isMissing(program, needs));
  const command = missing.length > 0 ? commandFor(missing) : null;
  const installations = [
    command && installPrograms(command),
    npmPackagesAreInstalled() || installNpmPackages(),
  ];
  // Both to their end: one that was left running would be in the way of the next try.
  const outcomes = await Promise.allSettled(installations);
  const failure = outcomes.find((outcome) => outcome.status === 'rejected');
  if (failure) stop(failure.reason.message);
}

/**
 * @param {typeof programs[number]} program
 * @param {Needs} needs
 */
function isMissing(program, needs) {
  if (program.for && !needs[program.for]) return false;
  return !(program.found?.() ?? program.names.some(onPath));
}

/** @param {string} program */
function onPath(program) {
  return (process.env.PATH ?? '').split(delimiter).some((folder) => existsSync(join(folder, program)));
}

/** @param {string} pattern */
function hasFontFor(pattern) {
  return Boolean(spawnSync('fc-list', [pattern, 'family'], { encoding: 'utf8' }).stdout?.trim());
}

/**
 * The one command that installs them, for this script or, where it may not, for the user.
 * @param {typeof programs} missing
 */
function commandFor(missing) {
  const names = missing.map((program) => program.names[0]).join(', ');
  if (!onPath('apt-get')) {
    stop(`These programs are missing: ${names}. Install them with your system's package manager.`);
  }
  const packages = missing.flatMap((program) => program.packages).join(' ');
  const command = `apt-get update && apt-get install --yes --no-install-recommends ${packages}`;
  if (process.getuid?.() === 0) return ['sh', '-c', command];
  if (spawnSync('sudo', ['-n', 'true']).status === 0) return ['sudo', '-n', 'sh', '-c', command];
  return stop(
    `These programs are missing: ${names}. Run this command, then try again:\n\n  sudo sh -c "${command}"\n`,
  );
}

/** @param {string[]} command */
async function installPrograms(command) {
  console.log(`Installing programs: ${command.at(-1)}`);
  await runQuietly(command, { environment: { DEBIAN_FRONTEND: 'noninteractive' } });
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

async function installNpmPackages() {
  console.log('Installing the npm packages');
  await runQuietly(['npm', 'install', '--no-audit', '--no-fund']);
}

/**
 * @param {string} message
 * @returns {never}
 */
function stop(message) {
  console.error(message);
  process.exit(1);
}
