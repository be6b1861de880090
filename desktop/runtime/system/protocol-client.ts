// Has the system open addresses of a scheme with the application.
import { execFile } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';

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
    await run('reg.exe', ['add', where, '/t', 'REG_SZ', ...value, '/f'], { windowsHide: true });
  }
}

async function registerDesktopEntry({ name, scheme, command }: ProtocolClient): Promise<void> {
  const folder = join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'applications');
  const file = `${scheme}-url-handler.desktop`;
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, file), desktopEntry({ name, scheme, command }));
  // A desktop without this tool takes the only entry for the scheme.
  await run('xdg-mime', ['default', file, `x-scheme-handler/${scheme}`]).catch((error) => {
    if (error.code !== 'ENOENT') throw error;
  });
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
