// A public repository as a source of skills: each folder with a SKILL.md is one. Every file is held to the id that the
// repository gives for it.

import { posix } from 'node:path';
import {
  SKILL_PACKAGE_LIMITS,
  type SkillPackage,
} from '../../../../config/contracts/agents/skill-catalog.ts';
import { listOf, objectOf, textOf } from '../../../../config/contracts/json-values.ts';
import { catalogName, catalogRelativePath } from '../../../../config/contracts/values/catalog-names.ts';
import { parseFrontmatter } from '../../../files/catalog-files.ts';
import { gitBlobId } from '../../../files/git-blob-id.ts';
import type { MarketEntry, ReadMarket } from './market-reader.ts';

const WEB_HOST = 'github.com';
const API_ORIGIN = 'https://api.github.com';
const REPOSITORY = /^\/([a-z0-9][a-z0-9-]*)\/([a-z0-9][a-z0-9._-]*)\/?$/i;
const NOTICE = /^(?:LICENSE|NOTICE|COPYING)(?:\.[a-z0-9]+)?$/i;
const NAMESPACED = /^([a-z0-9]+(?:[._-][a-z0-9]+)*)::([a-z0-9][a-z0-9._-]*)$/;
const AT_ONCE = 4;

export interface GitHubSkillSource {
  url: string;
  api: string;
  /** "owner/repository" */
  label: string;
}

interface GitHubSkillFile {
  path: string;
  sha: string;
  size: number;
}

/** Nothing for an address that is no repository's. */
export function githubSkillMarket(address: string): GitHubSkillSource | undefined {
  const url = URL.parse(address);
  const match = url?.protocol === 'https:' && url.host === WEB_HOST ? REPOSITORY.exec(url.pathname) : null;
  if (!match || url?.search || url?.hash) return undefined;
  const label = `${match[1]}/${match[2]}`;
  return { url: `https://${WEB_HOST}/${label}`, api: `${API_ORIGIN}/repos/${label}`, label };
}

export async function readGitHubSkills(
  source: GitHubSkillSource,
  read: ReadMarket,
  timeoutMs: number,
): Promise<MarketEntry[]> {
  const files = filesIn(await read(`${source.api}/git/trees/HEAD?recursive=1`, { timeoutMs }));
  const manifests = files.filter(({ path }) => posix.basename(path) === 'SKILL.md');
  if (!manifests.length) throw new Error('skill_market_github_empty');
  const roots = new Set(manifests.map(({ path }) => posix.dirname(path)));
  const notices = files.filter(({ path }) => NOTICE.test(path));
  return manifests.flatMap(({ path }) => {
    const root = posix.dirname(path);
    const name = (root === '.' ? source.label.split('/')[1]! : posix.basename(root)).toLowerCase();
    if (!accepts(catalogName, name)) return [];
    const own = files
      .filter((file) => rootOf(file.path, roots) === root)
      .map((file) => ({ ...file, path: root === '.' ? file.path : file.path.slice(root.length + 1) }))
      .filter((file) => accepts(catalogRelativePath, file.path));
    const taken = new Set(own.map((file) => file.path.toLowerCase()));
    const packaged = [...own, ...notices.filter((notice) => !taken.has(notice.path.toLowerCase()))];
    return [
      {
        name,
        version: '',
        summary: root === '.' ? source.label : root,
        packageUrl: '',
        sha256: '',
        sourceUrl: source.url,
        sourceLabel: source.label,
        load: () => loadGitHubPackage(source, name, packaged, read, timeoutMs),
      },
    ];
  });
}

export async function loadGitHubPackage(
  { api }: GitHubSkillSource,
  name: string,
  files: readonly GitHubSkillFile[],
  read: ReadMarket,
  timeoutMs: number,
): Promise<SkillPackage> {
  const tooLargeCode = 'skill_market_package_too_large';
  const total = files.reduce((sum, { size }) => sum + size, 0);
  const isSmall = ({ size }: GitHubSkillFile) =>
    Number.isSafeInteger(size) && size >= 0 && size <= SKILL_PACKAGE_LIMITS.fileBytes;
  if (
    files.length > SKILL_PACKAGE_LIMITS.files ||
    !files.every(isSmall) ||
    total > SKILL_PACKAGE_LIMITS.totalBytes
  ) {
    throw new Error(tooLargeCode);
  }
  const load = async ({ path, sha, size }: GitHubSkillFile) => {
    const bytes = await read(`${api}/git/blobs/${sha}`, {
      timeoutMs,
      tooLargeCode,
      maxBytes: SKILL_PACKAGE_LIMITS.fileBytes,
      accept: 'application/vnd.github.raw+json',
    });
    if (bytes.length !== size || gitBlobId(bytes) !== sha) throw new Error('skill_market_integrity_failed');
    return { path, bytes: path === 'SKILL.md' ? withPlainName(bytes, name) : bytes };
  };
  const loaded: { path: string; bytes: Buffer }[] = [];
  for (let index = 0; index < files.length; index += AT_ONCE) {
    loaded.push(...(await Promise.all(files.slice(index, index + AT_ONCE).map(load))));
  }
  if (!loaded.some(({ path }) => path === 'SKILL.md')) throw new Error('skill_market_package_invalid');
  return { name, files: loaded.map(({ path, bytes }) => ({ path, dataBase64: bytes.toString('base64') })) };
}

function filesIn(answer: Buffer): GitHubSkillFile[] {
  const invalid = () => new Error('skill_market_github_index_invalid');
  let index: unknown;
  try {
    index = JSON.parse(answer.toString('utf8'));
  } catch {
    throw invalid();
  }
  const { tree, truncated } = objectOf(index);
  if (!Array.isArray(tree) || truncated) throw invalid();
  return listOf(tree)
    .map(objectOf)
    .filter(
      ({ type, mode, sha }) =>
        type === 'blob' && (mode === '100644' || mode === '100755') && /^[a-f0-9]{40}$/.test(textOf(sha)),
    )
    .map(({ path, sha, size }) => ({
      path: textOf(path),
      sha: textOf(sha),
      size: Number(size ?? Number.NaN),
    }));
}

/** The innermost skill that a file lies in. */
function rootOf(path: string, roots: ReadonlySet<string>): string | undefined {
  for (let folder = posix.dirname(path); ; folder = posix.dirname(folder)) {
    if (roots.has(folder)) return folder;
    if (folder === '.' || folder === '/') return undefined;
  }
}

/** A skill may carry the name of its collection in front; here it goes by its own. */
function withPlainName(bytes: Buffer, name: string): Buffer {
  const text = bytes.toString('utf8');
  const declared = parseFrontmatter(text).name;
  if (declared === name) return bytes;
  const invalid = () => new Error('skill_market_package_invalid');
  if (declared === undefined || NAMESPACED.exec(declared)?.[2] !== name) throw invalid();
  const header = /^---[^\n]*\n[\s\S]*?\n---/.exec(text)?.[0] ?? '';
  const renamed = header.replace(/^name:[^\r\n]*/m, `name: ${name}\nupstream-name: ${declared}`);
  if (renamed === header) throw invalid();
  return Buffer.from(renamed + text.slice(header.length));
}

function accepts(check: (value: string) => string, value: string): boolean {
  try {
    check(value);
    return true;
  } catch {
    return false;
  }
}
