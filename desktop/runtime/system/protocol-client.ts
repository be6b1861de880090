// Has the system open addresses of a scheme with the application.
import { execFile } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { windowsProgram } from './windows-program.ts';

export interface ProtocolClient {
  name: string;
  scheme: string;
  /** The program and its arguments; the address is added. */
  command: readonly string[];
}

const run = promisify(execFile);

export async function registerProtocolClient(
  client: ProtocolClient,
  platform: string = process.platform,
): Promise<void> {
  if (platform === 'win32') await registerInRegistry(client);
  else if (platform === 'linux') await registerDesktopEntry(client);
}

async function registerInRegistry({ name, scheme, command }: ProtocolClient): Promise<void> {
  const key = `HKCU\\Software\\Classes\\${scheme}`;
  const line = [...command, '%1'].map((part) => `"${part}"`).join(' ');
  const values = [
    [key, '/ve', '/d', `URL:${name}`],
    [key, '/v', 'URL Protocol', '/d', ''],
    [`${key}\\shell\\open\\command`, '/ve', '/d', line],
  ];
  for (const [where = '', ...value] of values) {
    await run(windowsProgram('reg'), ['add', where, '/t', 'REG_SZ', ...value, '/f'], { windowsHide: true });
  }
}

async function registerDesktopEntry({ name, scheme, command }: ProtocolClient): Promise<void> {
  const { XDG_DATA_HOME, XDG_CONFIG_HOME } = process.env;
  const folder = join(XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'applications');
  const choices = join(XDG_CONFIG_HOME || join(homedir(), '.config'), 'mimeapps.list');
  const file = `${scheme}-url-handler.desktop`;
  const entry = desktopEntry({ name, scheme, command });
  const kind = `x-scheme-handler/${scheme}`;
  // The tool runs a dozen programs: it is called when something has changed.
  const isKnown = textOf(choices).split('\n').includes(`${kind}=${file}`);
  if (isKnown && textOf(join(folder, file)) === entry) return;
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, file), entry);
  // Not every version of the tool makes it.
  mkdirSync(dirname(choices), { recursive: true });
  // A desktop without this tool takes the only entry for the scheme.
  await run('xdg-mime', ['default', file, kind]).catch((error) => {
    if (error.code !== 'ENOENT') throw error;
  });
}

function textOf(file: string): string {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return '';
  }
}

function desktopEntry({ name, scheme, command }: ProtocolClient): string {
  // A quoted argument keeps its blanks; these four characters need a mark, and a percent sign stands for a field.
  const quoted = command.map((part) => `"${part.replaceAll(/["`$\\]/g, '\\$&').replaceAll('%', '%%')}"`);
  return [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${name}`,
    `Exec=${[...quoted, '%u'].join(' ').replaceAll('\\', '\\\\')}`,
    'NoDisplay=true',
    `MimeType=x-scheme-handler/${scheme};`,
    '',
  ].join('\n');
}
