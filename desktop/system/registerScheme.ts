import { mkdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { runProgram } from './runProgram';

interface Command {
  program: string;
  args: string[];
}

/** Registers this program as the handler of `scheme://` links; the link is passed as the last argument. */
export async function registerScheme(name: string, scheme: string, command: Command): Promise<void> {
  if (process.platform === 'linux') await registerOnLinux(name, scheme, command);
  if (process.platform === 'win32') await registerOnWindows(scheme, command);
  // macOS reads the schemes of a program from its bundle.
}

async function registerOnLinux(name: string, scheme: string, { program, args }: Command): Promise<void> {
  const folder = join(process.env.XDG_DATA_HOME ?? join(homedir(), '.local/share'), 'applications');
  const entry = `${name.toLowerCase().replace(/\W+/g, '-')}-${scheme}.desktop`;
  const type = `x-scheme-handler/${scheme}`;
  const lines = [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${name}`,
    `Exec=${[program, ...args].map(entryArgument).join(' ')} %u`,
    'NoDisplay=true',
    `MimeType=${type};`,
  ];
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, entry), `${lines.join('\n')}\n`);
  await runProgram('xdg-mime', ['default', entry, type]);
}

/** Quoted for the command line first, and then once more for the file that holds it. */
function entryArgument(text: string): string {
  const quoted = `"${text.replace(/["`$\\]/g, '\\$&')}"`;
  return quoted.replaceAll('\\', '\\\\').replaceAll('%', '%%');
}

async function registerOnWindows(scheme: string, { program, args }: Command): Promise<void> {
  const key = `HKCU\\Software\\Classes\\${scheme}`;
  const line = [program, ...args, '%1'].map((part) => `"${part}"`).join(' ');
  await runProgram('reg', ['add', key, '/ve', '/d', `URL:${scheme}`, '/f']);
  await runProgram('reg', ['add', key, '/v', 'URL Protocol', '/d', '', '/f']);
  await runProgram('reg', ['add', `${key}\\shell\\open\\command`, '/ve', '/d', line, '/f']);
}
