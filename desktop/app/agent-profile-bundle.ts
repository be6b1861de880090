// Reads the agents' packaged instructions; one that can't be trusted whole is not used at all.
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { extname, join } from 'node:path';
import type { AgentProfileBundle } from '../../config/contracts/agents/agent-profile-bundle.ts';
import { callerText, failureOf } from '../../config/contracts/failure.ts';
import { isObject } from '../../config/contracts/json-values.ts';

const ROOT_NAME = 'agent-profiles/v0.1';
const GROUPS = ['agents', 'contracts', 'knowledge', 'workflows', 'sharedPipelines'];
/**
 * The total is the tighter limit for large files: 16 documents of the full 512 KiB already fill
 * the 8 MiB.
 */
const MAX_DOCUMENTS = 1000;
const MAX_DOCUMENT_BYTES = 512 * 1024;
const MAX_TOTAL_BYTES = 8 * 1024 * 1024;

/**
 * Doesn't throw for a bad profile: any error on the way gives an `unavailable` bundle without
 * manifest or documents, and with the reason in `error`.
 */
export function loadAgentProfileBundle(resourceRoot: string): AgentProfileBundle {
  try {
    const root = join(resourceRoot, ROOT_NAME);
    const manifest: unknown = JSON.parse(readFileSync(join(root, 'manifest.json'), 'utf8'));
    if (!isObject(manifest) || manifest.schema !== 'quillion-agent-profile/v1') {
      throw new Error('manifest_schema_invalid');
    }
    // Reads every document before the manifest's paths are looked at, so a bad file that no group
    // names also rejects the profile.
    const documents = readDocuments(root);
    // A group that the manifest leaves out counts as empty.
    for (const path of GROUPS.flatMap((group) => Object.values(manifest[group] ?? {}))) {
      if (typeof path !== 'string' || !isSafePath(path)) throw new Error('manifest_path_invalid');
      // Documents are trimmed, so a file with nothing but white space ends here as missing, too.
      if (!documents[path]) throw new Error('manifest_file_missing');
    }
    return Object.freeze({ source: 'packaged-resource', rootName: ROOT_NAME, manifest, documents });
  } catch (error) {
    return Object.freeze({
      source: 'unavailable',
      rootName: ROOT_NAME,
      manifest: null,
      documents: Object.freeze({}),
      error: callerText(failureOf(error)),
    });
  }
}

function readDocuments(root: string): Readonly<Record<string, string>> {
  // Without a prototype: a path such as "constructor" names nothing that is not there.
  const documents: Record<string, string> = Object.create(null);
  let count = 0;
  let total = 0;

  function walk(folder: string): void {
    for (const entry of readdirSync(join(root, folder), { withFileTypes: true })) {
      // Joined with "/" on every platform, since the manifest's paths are compared with these
      // keys.
      const path = folder ? `${folder}/${entry.name}` : entry.name;
      if (entry.isSymbolicLink()) throw new Error('profile_symlink_not_allowed');
      if (entry.isDirectory()) walk(path);
      if (!entry.isFile() || extname(entry.name).toLowerCase() !== '.md') continue;
      if (!isSafePath(path)) throw new Error('profile_path_invalid');
      // The size is checked before reading, so an oversized file never gets into memory.
      const { size } = statSync(join(root, path));
      if (size < 1 || size > MAX_DOCUMENT_BYTES) throw new Error('profile_file_invalid');
      count += 1;
      total += size;
      if (count > MAX_DOCUMENTS || total > MAX_TOTAL_BYTES) throw new Error('profile_bundle_too_large');
      documents[path] = readFileSync(join(root, path), 'utf8').trim();
    }
  }

  walk('');
  return Object.freeze(documents);
}

/**
 * The first character rules out absolute paths and hidden names. Two dots are refused anywhere,
 * even in `a..b.md`.
 */
const isSafePath = (path: string) => /^[A-Za-z0-9_-][A-Za-z0-9._/-]*$/.test(path) && !path.includes('..');
