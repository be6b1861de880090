// Tells the family of a model that has no adapter yet, from its name and place, so that the right set-up can be offered.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { ModelFamilyFacts } from '../../../config/contracts/models/adapter-compatibility.ts';
import type { AdapterManifest } from '../../../config/contracts/models/adapter-manifest.ts';
import type { ModelCatalogEntry } from '../../../config/contracts/models/catalog-entry.ts';
import { parseCatalogJson } from '../../files/catalog-files.ts';
import { packageSignature } from '../catalogue/diffusers-package-probe.ts';

/** A weight with one of these words in its name is a part of a model, never one that generates. */
const COMPONENT_NAME =
  /(?:^|[._\-/ ])(?:vae|decoder|taesd|text[-_]?encoder|encoder|clip|tokenizer|tokeniser|controlnet|lora|embedding|projection|scheduler)(?=$|[._\-/ ])/i;
const GENERATORS: readonly string[] = ['checkpoint', 'tts', 'llm'];

export interface ModelFamily extends ModelFamilyFacts {
  readonly file: readonly RegExp[];
  readonly path: readonly RegExp[];
}

/** What is read of a catalogued model. */
export type MatchedModel = Pick<
  ModelCatalogEntry,
  'name' | 'format' | 'category' | 'relativePath' | 'filePath' | 'diffusersPackage'
>;

/** In the order in which they are tried. Throws when the application's own table is broken. */
export function readModelFamilies(configRoot: string, adapterRoot: string): readonly ModelFamily[] {
  const read = (...path: string[]) => parseCatalogJson(readFileSync(join(...path)));
  const declared = new Map(
    [
      ...listOf(objectOf(read(configRoot, 'model-audio-speech.json')).modelFamilies),
      ...listOf(objectOf(read(configRoot, 'model-audio-clone.json'))['x-model-families']),
    ].map((family) => [textOf(objectOf(family).id), family]),
  );
  return Object.freeze(
    listOf(read(adapterRoot, 'builtinFamilies.json')).map((entry) => {
      const record = typeof entry === 'string' ? declared.get(entry) : entry;
      if (!record) throw new Error(`model_family_undeclared:${entry}`);
      const family = record as ModelFamilyFacts & { file: string[]; path: string[] };
      const compiled = (sources: string[]) => sources.map((source) => new RegExp(source, 'i'));
      return Object.freeze({ ...family, file: compiled(family.file), path: compiled(family.path) });
    }),
  );
}

export function identifyBuiltinFamily(
  families: readonly ModelFamily[],
  model: MatchedModel,
): ModelFamily | undefined {
  const { diffusersPackage, name } = model;
  if (diffusersPackage) {
    return diffusersPackage.role === 'model'
      ? families.find(({ id }) => id === diffusersPackage.family)
      : undefined;
  }
  if (!GENERATORS.includes(model.category) || isComponentName(name)) return undefined;
  const format = (model.format ?? '').toLowerCase();
  return families.find(
    ({ formats, file, path }) =>
      formats.includes(format) &&
      (file.some((pattern) => pattern.test(name)) ||
        path.some((pattern) => pattern.test(model.relativePath) || pattern.test(model.filePath))),
  );
}

/** Whether an adapter's manifest claims a model. */
export function adapterMatchesModel(
  { id, formats, match }: Pick<AdapterManifest, 'id' | 'formats' | 'match'>,
  { name, format, category, relativePath, filePath, diffusersPackage }: MatchedModel,
): boolean {
  if (diffusersPackage && diffusersPackage.role !== 'model') return false;
  if (!GENERATORS.includes(category) || !formats.includes((format ?? '').toLowerCase())) return false;
  if (match.package) {
    return (
      diffusersPackage?.adapterIds.includes(id) === true &&
      diffusersPackage.packageSignatures.includes(packageSignature(match.package))
    );
  }
  return (
    match.filePatterns.some((pattern) => matchesWildcards(pattern, name)) ||
    match.pathPatterns.some(
      (pattern) => matchesWildcards(pattern, relativePath) || matchesWildcards(pattern, filePath),
    )
  );
}

function isComponentName(name: string): boolean {
  return COMPONENT_NAME.test(name.replace(/\.(?:safetensors|ckpt|gguf|pth|onnx)$/i, ''));
}

/** "*" stands for any run of characters, "?" for one; the pattern covers the whole text. */
function matchesWildcards(pattern: string, text: string): boolean {
  const [wanted, given] = [pattern.toLowerCase(), text.toLowerCase()];
  let at = 0;
  let next = 0;
  // Where to go on when the text doesn't fit: only the last "*" can still take more of it.
  let star = -1;
  let taken = 0;
  while (next < given.length) {
    if (wanted[at] === '*') {
      star = at;
      taken = next;
      at += 1;
    } else if (wanted[at] === '?' || wanted[at] === given[next]) {
      at += 1;
      next += 1;
    } else if (star >= 0) {
      taken += 1;
      at = star + 1;
      next = taken;
    } else {
      return false;
    }
  }
  return /^\**$/.test(wanted.slice(at));
}
