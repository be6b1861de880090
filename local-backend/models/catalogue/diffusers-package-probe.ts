// Some models are a folder of many weight files with names that say nothing. An adapter describes such a folder, and the
// probe tells of one weight file whether it belongs to a complete folder of that kind, and as which part.
import { lstatSync } from 'node:fs';
import { basename, dirname, join, relative, resolve, sep } from 'node:path';
import {
  type AdapterComponentRole,
  type AdapterPackageFacts,
  packageMetadataMatches,
} from '../../../config/contracts/models/adapter-package.ts';
import type { DiffusersPackageMatch } from '../../../config/contracts/models/catalog-entry.ts';
import { sha256 } from '../../files/catalog-files.ts';
import { isInside, passesLink } from '../../files/contained-path.ts';
import { smallJsonOf } from '../../files/path-facts.ts';

const MAX_METADATA_BYTES = 65536;

/** What the probe reads of an adapter's manifest. */
export interface PackageDeclaration {
  readonly id: string;
  readonly family: string;
  readonly match: { readonly package?: AdapterPackageFacts | undefined };
}

export type DiffusersPackageProbe = (root: string, file: string) => DiffusersPackageMatch | undefined;

interface Candidate {
  id: string;
  family: string;
  facts: AdapterPackageFacts;
  role: AdapterComponentRole;
  folder: string;
}

/** Remembers which folders are complete: one probe serves one scan. */
export function createDiffusersPackageProbe(adapters: readonly PackageDeclaration[]): DiffusersPackageProbe {
  const complete = new Map<string, boolean>();

  function isComplete(root: string, folder: string, facts: AdapterPackageFacts): boolean {
    const key = JSON.stringify([root, folder, facts]);
    let answer = complete.get(key);
    if (answer === undefined) {
      answer = holdsPackage(folder, facts);
      complete.set(key, answer);
    }
    return answer;
  }

  return (givenRoot, givenFile) => {
    const root = resolve(givenRoot);
    const file = resolve(givenFile);
    if (!isInside(root, file)) return undefined;
    const matches = adapters
      .flatMap((adapter) => candidatesOf(adapter, file))
      .filter(
        ({ folder, facts }) =>
          isInside(root, folder) &&
          isRegularFile(folder, file) &&
          isFreeOfLinks(root, folder) &&
          isComplete(root, folder, facts),
      );
    const [first] = matches;
    if (!first || matches.some(({ role, folder }) => role !== first.role || folder !== first.folder)) {
      return undefined;
    }
    return {
      family: first.family,
      root: first.folder,
      role: first.role,
      adapterIds: matches.map(({ id }) => id),
      packageSignatures: matches.map(({ facts }) => packageSignature(facts)),
    };
  };
}

/** An adapter is bound to the package as it was described when the file was indexed. */
export function packageSignature(facts: AdapterPackageFacts): string {
  return sha256(JSON.stringify(facts));
}

function candidatesOf({ id, family, match }: PackageDeclaration, file: string): Candidate[] {
  const facts = match.package;
  if (!facts) return [];
  return facts.components
    .filter(({ weights }) => weights.includes(basename(file)))
    .map(({ path, role }) => ({ id, family, facts, role, folder: packageFolder(file, path), path }))
    .filter(({ folder, path }) => relative(folder, dirname(file)).split(sep).join('/') === path);
}

/** The package folder of a weight file, if its own folder is the component at `path`. */
export function packageFolder(file: string, path: string): string {
  return resolve(dirname(file), ...path.split('/').map(() => '..'));
}

function holdsPackage(folder: string, { metadata, components, requiredFiles = [] }: AdapterPackageFacts) {
  return (
    metadata.every(({ path, values }) => packageMetadataMatches(smallJson(folder, path), values)) &&
    components.every(({ path, weights }) =>
      weights.some((name) => isRegularFile(folder, join(folder, path, name))),
    ) &&
    requiredFiles.every((path) => isRegularFile(folder, join(folder, path)))
  );
}

function isRegularFile(folder: string, file: string): boolean {
  try {
    return isInside(folder, file) && !passesLink(folder, file) && lstatSync(file).isFile();
  } catch {
    return false;
  }
}

/** Whether neither the root nor a folder between it and the package is a link. */
function isFreeOfLinks(root: string, folder: string): boolean {
  try {
    return !lstatSync(root).isSymbolicLink() && !passesLink(root, folder) && lstatSync(folder).isDirectory();
  } catch {
    return false;
  }
}

function smallJson(folder: string, path: string): unknown {
  const file = join(folder, path);
  return isRegularFile(folder, file) ? smallJsonOf(file, MAX_METADATA_BYTES) : undefined;
}
