// Reads of the workspace file area, through the local server.
import type { PermissionRecords } from '../../config/contracts/agents/permission-records.ts';
import { failureOf } from '../../config/contracts/failure.ts';
import { listOf, textOf } from '../../config/contracts/json-values.ts';
import { pause } from '../persistence/pause.ts';
import { bridgeFetch } from './bridge-session.ts';

export interface WorkspaceTextFile {
  root: string;
  path: string;
  text: string;
  size: number;
  mtimeMs: number;
  sha256?: string;
}

type Reply = Record<string, unknown> & { ok?: boolean; error?: unknown; code?: unknown };

/**
 * The answer arrives as untyped JSON, so each field is checked by itself. A path that is not a
 * string gives way to the one asked for, a missing or non-numeric size or time becomes 0, and
 * sha256 is left out altogether unless it is a string.
 */
export async function readWorkspaceFile(
  path: string,
  root = 'project',
  projectId?: string,
): Promise<WorkspaceTextFile> {
  const file = (await read(
    '/workspace/read',
    { root, path, projectId },
    'file',
    'WORKSPACE_READ_FAILED',
  )) as Record<string, unknown>;
  return {
    root,
    path: typeof file.path === 'string' ? file.path : path,
    text: textOf(file.content),
    size: Number(file.size) || 0,
    mtimeMs: Number(file.mtimeMs) || 0,
    ...(typeof file.sha256 === 'string' && { sha256: file.sha256 }),
  };
}

/**
 * What a program would run that is added with such parameters, each file with its path on the first line. `isOfUser`: only what agents have
 * written of it.
 */
export async function filesStartedWith(
  projectId: string | undefined,
  params: unknown,
  isOfUser = false,
): Promise<string[]> {
  const asked = { projectId, params, isOfUser };
  const files = await read('/workspace/started-with', asked, 'files', 'WORKSPACE_READ_FAILED');
  return listOf(files).map(String);
}

export const readPermissionRecords = async (): Promise<PermissionRecords> =>
  (await memberOf(
    await bridgeFetch('/workspace/permissions/audit'),
    'audit',
    'WORKSPACE_AUDIT_READ_FAILED',
  )) as PermissionRecords;

export const readWorkspaceAuthorization = async (): Promise<unknown> =>
  memberOf(
    await bridgeFetch('/workspace/authorization'),
    'authorization',
    'WORKSPACE_AUTHORIZATION_READ_FAILED',
  );

const read = async (path: string, body: unknown, member: string, failure: string): Promise<unknown> =>
  memberOf(await postWorkspaceRequest(path, body), member, failure);

/**
 * A body that is not JSON becomes an empty object, so it ends in the same error as a refusal.
 * Status, ok flag and member must all hold: an empty list passes, while null, 0 or an empty string
 * under that name counts as a failure.
 */
async function memberOf(answer: Response, member: string, failure: string): Promise<unknown> {
  const reply = (await answer.json().catch(() => ({}))) as Reply;
  if (!answer.ok || !reply.ok || !reply[member])
    throw workspaceRequestError(reply, `${failure}:${answer.status}`);
  return reply[member];
}

/**
 * Tries a second time, after 120 ms, when the first attempt fails with local_backend_unreachable.
 * Any other error, and a second failure, goes to the caller. The Response is handed on unread, so
 * its status is left to the caller, as in memberOf.
 */
export async function postWorkspaceRequest(
  path: string,
  body: unknown,
  signal?: AbortSignal,
): Promise<Response> {
  const send = () =>
    bridgeFetch(path, { method: 'POST', body: JSON.stringify(body), ...(signal && { signal }) });
  try {
    return await send();
  } catch (error) {
    if (failureOf(error).code !== 'local_backend_unreachable') throw error;
    await pause(120);
    return send();
  }
}

/**
 * A non-empty error text of the reply wins over the fallback. An empty reply with status 500 to a
 * file read gives the message WORKSPACE_READ_FAILED:500 and no code.
 */
export function workspaceRequestError(reply: Reply, fallback: string): Error & { code?: string } {
  const error: Error & { code?: string } = new Error(
    typeof reply.error === 'string' && reply.error ? reply.error : fallback,
  );
  // WORKSPACE_BUSY would be kept as a code; workspace_busy or BUSY would be dropped, and the error
  // then carries its message alone.
  if (typeof reply.code === 'string' && /^WORKSPACE_[A-Z0-9_]+$/.test(reply.code)) error.code = reply.code;
  return error;
}
