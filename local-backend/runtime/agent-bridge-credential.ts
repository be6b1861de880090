// The file through which the other processes of this user learn the local server's tokens.
import { randomUUID } from 'node:crypto';
import { lstatSync, mkdirSync, readFileSync, rmSync, type Stats, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { isObject } from '../../config/contracts/json-values.ts';
import { discardFile, renameSyncWithSharingRetry } from '../files/atomic-file.ts';
import { machineFolder } from '../files/machine-folder.ts';
import { isProcessAlive } from '../processes/process-alive.ts';

export interface AgentBridgeCredential {
  pid: number;
  port: number;
  sessionToken: string;
  workspaceGrantToken: string;
}

/** 32 random bytes as URL-safe Base64 without padding. */
export const BRIDGE_TOKEN = /^[A-Za-z0-9_-]{43}$/;

const MAX_CREDENTIAL_BYTES = 1024;

/** Answers the operation that removes the file, unless a newer server has written its own over it. */
export function writeAgentBridgeCredential(
  port: number,
  { pid, sessionToken, workspaceGrantToken }: Omit<AgentBridgeCredential, 'port'>,
): () => void {
  const target = credentialPath(port);
  const folder = dirname(target);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const found = lstatSync(folder);
  if (!found.isDirectory() || !isPrivate(found)) {
    throw new Error('AGENT_BRIDGE_CREDENTIAL_DIRECTORY_INVALID');
  }
  const temporary = `${target}.${randomUUID()}.tmp`;
  try {
    const text = JSON.stringify({ pid, port, sessionToken, workspaceGrantToken });
    writeFileSync(temporary, text, { flag: 'wx', mode: 0o600 });
    renameSyncWithSharingRetry(temporary, target);
  } finally {
    discardFile(temporary);
  }
  return () => {
    const current = readAgentBridgeCredential(port);
    if (current?.pid === pid && current.sessionToken === sessionToken) rmSync(target, { force: true });
  };
}

/** Nothing unless the file is this user's alone and the server that wrote it still runs. */
export function readAgentBridgeCredential(port: number): AgentBridgeCredential | undefined {
  const path = credentialPath(port);
  try {
    const found = lstatSync(path);
    if (!found.isFile() || found.size > MAX_CREDENTIAL_BYTES || !isPrivate(found)) return undefined;
    const value: unknown = JSON.parse(readFileSync(path, 'utf8'));
    return isCredential(value, port) && canSignal(value.pid) ? value : undefined;
  } catch {
    return undefined;
  }
}

function credentialPath(port: number): string {
  if (!Number.isInteger(port) || port < 1 || port > 65535) throw new Error('AGENT_BRIDGE_PORT_INVALID');
  return join(credentialFolder(), `${port}.json`);
}

const credentialFolder = (): string => join(machineFolder(), 'bridge-sessions');

/** Windows keeps the folder to its user by itself; its modes say nothing. */
function isPrivate({ uid, mode }: Stats): boolean {
  return process.platform === 'win32' || (uid === process.getuid?.() && (mode & 0o077) === 0);
}

function isCredential(value: unknown, port: number): value is AgentBridgeCredential {
  const isToken = (token: unknown) => typeof token === 'string' && BRIDGE_TOKEN.test(token);
  return (
    isObject(value) &&
    value.port === port &&
    Number.isInteger(value.pid) &&
    (value.pid as number) >= 1 &&
    isToken(value.sessionToken) &&
    isToken(value.workspaceGrantToken)
  );
}

/** A process of another user is not the server that wrote a file of this one. */
function canSignal(pid: number): boolean {
  try {
    process.kill(pid, 0);
  } catch {
    return false;
  }
  return isProcessAlive(pid);
}
