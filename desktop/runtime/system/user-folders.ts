// The folders that the system keeps for the user's own files.
import { spawnSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { windowsProgram } from './windows-program.ts';

export type UserFolder = 'desktop' | 'documents' | 'downloads' | 'music' | 'pictures' | 'videos';

const FOLDERS: Record<UserFolder, { usual: string; xdg: string; windows: string }> = {
  desktop: { usual: 'Desktop', xdg: 'DESKTOP', windows: 'Desktop' },
  documents: { usual: 'Documents', xdg: 'DOCUMENTS', windows: 'Personal' },
  downloads: {
    usual: 'Downloads',
    xdg: 'DOWNLOAD',
    windows: '{374DE290-123F-4565-9164-39C4925E467B}',
  },
  music: { usual: 'Music', xdg: 'MUSIC', windows: 'My Music' },
  pictures: { usual: 'Pictures', xdg: 'PICTURES', windows: 'My Pictures' },
  videos: { usual: 'Videos', xdg: 'VIDEOS', windows: 'My Video' },
};

export function userFolder(folder: UserFolder): string {
  const { usual, xdg, windows } = FOLDERS[folder];
  const moved = process.platform === 'win32' ? registryFolder(windows) : configuredFolder(xdg);
  return moved ?? join(homedir(), usual);
}

function configuredFolder(name: string): string | null {
  const config = process.env.XDG_CONFIG_HOME || join(homedir(), '.config');
  try {
    const text = readFileSync(join(config, 'user-dirs.dirs'), 'utf8');
    const path = new RegExp(`^XDG_${name}_DIR="(.*)"`, 'm').exec(text)?.[1];
    return path?.replace(/^\$HOME/, homedir()) || null;
  } catch {
    return null;
  }
}

/** A folder can be redirected to another disk or to a synchronised place. */
function registryFolder(name: string): string | null {
  const key = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders';
  const { stdout } = spawnSync(windowsProgram('reg'), ['query', key, '/v', name], { windowsHide: true });
  const path = /REG_(?:EXPAND_)?SZ\s+(.+)/.exec(consoleText(stdout))?.[1]?.trim();
  return path?.replace(/%([^%]+)%/g, (whole, variable: string) => process.env[variable] ?? whole) || null;
}

/** A console writes in the code page of its country; in China that isn't UTF-8. Nothing where the program didn't start. */
function consoleText(output: Uint8Array | null): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(output ?? undefined);
  } catch {
    return new TextDecoder('gb18030').decode(output ?? undefined);
  }
}
