/*
 * Checks the artifacts of a registry: each needs a role and at least one file, and each file must
 * say how it is to be found. The first rule that is broken names itself by the code passed to the
 * check.
 */
import { isNonBlank, isObject, isWrittenDigest } from '../../json-values.ts';
import { validateWeightInspection } from '../weights/weight-structure.ts';
import { type RegistryCheck, type RegistryRecord, settledRecords } from './check.ts';
import { isDistinctList, isPathBelow, isRecordId } from './record-values.ts';

const MAX_SUFFIX_LENGTH = 1024;
const MAX_CATEGORIES = 32;

export function requireArtifact(artifact: RegistryRecord, check: RegistryCheck): void {
  // A settled record is skipped whole, its files included.
  if (settledRecords.has(artifact)) return;
  const { role, files } = artifact;
  check.ensure(isNonBlank(role), 'artifact.role');
  check.ensure(Array.isArray(files) && files.length > 0, 'artifact.files');
  for (const file of files as unknown[]) requireFile(file, check);
}

function requireFile(file: unknown, check: RegistryCheck): void {
  check.ensure(isObject(file), 'artifact.file');
  const { inspection, relativePath, pathSuffix, root, sha256, runtimeCategories: categories } = file;
  if (inspection !== undefined) validateWeightInspection(inspection);
  // A file needs a path or a model id, since matching has to start from one of them.
  check.ensure(typeof relativePath === 'string' || isRecordId(file.modelId), 'artifact.file');
  check.ensure(relativePath === undefined || isPathBelow(relativePath), 'artifact.file.relativePath');
  check.ensure(
    pathSuffix === undefined || (isPathBelow(pathSuffix) && pathSuffix.length <= MAX_SUFFIX_LENGTH),
    'artifact.file.pathSuffix',
  );
  check.ensure(root === undefined || isNonBlank(root), 'artifact.file.root');
  check.ensure(sha256 === undefined || isWrittenDigest(sha256), 'artifact.file.sha256');
  // The list may be absent but not empty: its first entry becomes the folder shown for a missing
  // file that has none in its path.
  check.ensure(
    categories === undefined ||
      (isDistinctList(categories) &&
        categories.length > 0 &&
        categories.length <= MAX_CATEGORIES &&
        categories.every(isRecordId)),
    'artifact.file.runtimeCategories',
  );
}
