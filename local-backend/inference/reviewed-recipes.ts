// The models that were reviewed together with what runs them. Every file of a recipe is fixed by its digest; the table comes
// with the application.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { listOf, objectOf } from '../../config/contracts/json-values.ts';
import { parseCatalogJson } from '../files/catalog-files.ts';

/** One file of a list, named relative to its folder. */
export interface PinnedPart {
  readonly name: string;
  readonly bytes: number;
  readonly sha256: string;
}

interface Recipe {
  readonly bytes: number;
  readonly sha256: string;
  readonly id: string;
  readonly label: string;
  readonly kind: string;
  readonly repoId: string;
  readonly revision: string;
  readonly filename: string;
  readonly resumable?: boolean;
  readonly license: string;
  readonly licenseUrl?: string;
  readonly upstream: string;
  readonly aliases?: readonly string[];
  /** Texts that come beside the weight, as the licence does. */
  readonly notices?: readonly string[];
}

interface Machine {
  readonly id: string;
  readonly platform: string;
  readonly arch: string;
}

/** Speaks through a program that is installed beside its weight. */
export interface SpeechRecipe extends Recipe {
  readonly runtime: Machine & {
    readonly kind: 'speech-cpp';
    readonly url: string;
    readonly filename: string;
    readonly sha256: string;
    readonly bytes: number;
    readonly resumable?: boolean;
    readonly executable: string;
    /** Digests of its files, by their names beside the executable. */
    readonly artifacts: Readonly<Record<string, string>>;
  };
}

/** Takes a picture apart into layers, by Python code in the managed ComfyUI. */
export interface LayerRecipe extends Recipe {
  readonly sourceRevision: string;
  readonly packageParts: readonly {
    readonly repoId: string;
    readonly revision: string;
    readonly files: readonly PinnedPart[];
  }[];
  readonly runtime: Machine & {
    readonly kind: 'image-layer-python';
    readonly sourceBase: string;
    readonly sourceFiles: readonly PinnedPart[];
  };
}

export type ReviewedModelRecipe = SpeechRecipe | LayerRecipe;

export const isSpeechRecipe = (recipe: ReviewedModelRecipe): recipe is SpeechRecipe =>
  recipe.runtime.kind === 'speech-cpp';

const TABLE = 'reviewed-model-installs.json';
const HOST = /^https?:\/\/(?:www\.)?(?:github\.com|huggingface\.co)\//;
const SEARCHED_NAME = /^[a-z][a-z\d -]+$/i;

export function readReviewedRecipes(configRoot: string): readonly ReviewedModelRecipe[] {
  return listOf(objectOf(parseCatalogJson(readFileSync(join(configRoot, TABLE)))).models) as never;
}

/** By its id, another name, a link, or free words that name only one of them. */
export function findReviewedModel(
  recipes: readonly ReviewedModelRecipe[],
  query: string,
): ReviewedModelRecipe | undefined {
  const key = sourceKey(query);
  const found = recipes.find(({ id, upstream, repoId, aliases = [] }) =>
    [id, sourceKey(upstream), sourceKey(repoId), ...aliases].includes(key),
  );
  if (found || key.includes('/')) return found;
  const words = key.replace(/[\s\u2010\u2011\u2013\u2014]+/g, ' ').trim();
  const named = recipes.filter(({ id, aliases = [] }) => [id, ...aliases].some((name) => names(name, words)));
  return named.length === 1 ? named[0] : undefined;
}

/** One form for all links to the same repository. */
function sourceKey(text: string): string {
  const [link = ''] = text.trim().toLowerCase().split(/[?#]/);
  return link
    .replace(HOST, '')
    .replace(/\/(?:tree|blob)\/.*$/, '')
    .replace(/\/+$/, '')
    .replace(/\.git$/, '');
}

function names(name: string, words: string): boolean {
  if (!SEARCHED_NAME.test(name)) return false;
  const pattern = name.replace(/[ -]+/g, '[ -]+');
  return new RegExp(`(?<![a-z\\d_.-])${pattern}(?![a-z\\d_.-])`, 'i').test(words);
}
