// Hands out the small texts that lie beside a model, so that an agent can write an adapter for it. Only what really lies in
// the model's package or in a model folder is read: a link may lead anywhere.
import { existsSync, readFileSync, realpathSync, type Stats, statSync } from 'node:fs';
import { dirname, extname, isAbsolute, join, resolve } from 'node:path';
import { isNonBlank, objectOf } from '../../../config/contracts/json-values.ts';
import type { ModelTextFile } from '../../../config/contracts/models/catalog-view.ts';
import type { ModelTextReading } from '../../../config/contracts/models/model-requests.ts';
import { isInside } from '../../files/contained-path.ts';
import { smallJsonOf } from '../../files/path-facts.ts';

const MAX_ID_LENGTH = 240;
const MAX_PATH_LENGTH = 512;
const MAX_TEXT_BYTES = 256 * 1024;
const MAX_INDEX_BYTES = 64 * 1024;
const MAX_FOLDERS = 5;
const TEXT_TYPE = /^\.(?:json|txt|md|markdown|ya?ml|csv|tsv|cfg|ini|log|toml)$/i;

export interface PackageModel {
  readonly id: string;
  readonly filePath?: string;
}

export function requireTextRequest(request: ModelTextReading): ModelTextReading {
  const modelId = request.modelId.trim();
  const path = request.path.trim();
  if (modelId === '' || modelId.length > MAX_ID_LENGTH) throw new Error('model_read_model_id_required');
  if (path === '' || path.length > MAX_PATH_LENGTH) throw new Error('model_read_relative_path_required');
  const leavesFolder = isAbsolute(path) || /^[A-Za-z]:/.test(path) || path.split(/[\\/]/).includes('..');
  if (leavesFolder) throw new Error('model_read_path_escape');
  return { modelId, path };
}

export function readPackageText(
  { modelId, path }: ModelTextReading,
  models: readonly PackageModel[],
  modelRoots: readonly string[],
): ModelTextFile {
  const model = models.find(({ id }) => id === modelId);
  if (!model) throw new Error('model_not_found');
  if (!model.filePath) throw new Error('model_read_source_unknown');
  const file = resolve(model.filePath);
  const root = modelRoots.map((each) => resolve(each)).find((each) => isInside(each, file));
  const folder = packageFolder(file, root);
  const target = resolve(folder, path.replaceAll('\\', '/'));
  if (!isInside(folder, target)) throw new Error('model_read_path_escape');
  if (root && !isInside(root, target)) throw new Error('model_read_outside_roots');
  const found = lookAt(target);
  if (!found) throw new Error('model_read_file_missing');
  const realTarget = realpathSync(target);
  const isOurs = [folder, ...modelRoots].some(
    (each) => existsSync(each) && isInside(realpathSync(each), realTarget),
  );
  if (!isOurs) throw new Error('model_read_path_escape');
  if (!found.isFile()) throw new Error('model_read_not_a_file');
  if (!TEXT_TYPE.test(extname(target))) throw new Error('model_read_text_unsupported');
  if (found.size > MAX_TEXT_BYTES) throw new Error('model_read_file_too_large');
  const content = readFileSync(realTarget, 'utf8');
  return { modelId, path: path.replaceAll('\\', '/'), size: found.size, content, truncated: false };
}

/** Nothing for a name that no file can have, and for links that lead nowhere: the system's own words would show paths. */
function lookAt(path: string): Stats | undefined {
  try {
    return statSync(path);
  } catch {
    return undefined;
  }
}

/** A pipeline's index wins over the configuration of one of its parts. */
function packageFolder(file: string, root: string | undefined): string {
  let folder = dirname(file);
  let configured: string | undefined;
  for (let step = 0; step < MAX_FOLDERS; step += 1) {
    if (isPipeline(join(folder, 'model_index.json'))) return folder;
    if (!configured && existsSync(join(folder, 'config.json'))) configured = folder;
    const parent = dirname(folder);
    if (parent === folder || (root && !isInside(root, parent))) break;
    folder = parent;
  }
  return configured ?? dirname(file);
}

function isPipeline(index: string): boolean {
  return isNonBlank(objectOf(smallJsonOf(index, MAX_INDEX_BYTES))._class_name);
}
