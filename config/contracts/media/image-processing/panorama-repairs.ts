// Which poles of a panorama have been repaired, and how. A record that can't be trusted never counts as "nothing done yet".
import { failure } from '../../failure.ts';
import { isObject, type JsonObject, objectOf } from '../../json-values.ts';

/** By pole: the recipes that were completed for it, as texts without their poles. */
export type PanoramaRepairHistory = Readonly<Record<string, readonly string[]>>;

const POLES: readonly unknown[] = ['zenith', 'nadir'];

export function panoramaRepairHistory(provenance: unknown): PanoramaRepairHistory {
  const { panoramaCompletedRecipes, panoramaCompletedPoles, panoramaRepairGeometry } = objectOf(provenance);
  if (panoramaCompletedRecipes !== undefined) {
    const entries = Object.entries(objectOf(panoramaCompletedRecipes));
    const isEntry = ([pole, recipes]: [string, unknown]) =>
      POLES.includes(pole) && Array.isArray(recipes) && recipes.length > 0 && recipes.every(isGeometry);
    if (!isObject(panoramaCompletedRecipes) || !entries.every(isEntry)) {
      throw failure('panorama_repair_recipe_damaged');
    }
    return Object.fromEntries(entries.map(([pole, recipes]) => [pole, [...(recipes as string[])]]));
  }
  if (!Array.isArray(panoramaCompletedPoles)) return {};
  if (!isGeometry(panoramaRepairGeometry)) throw failure('panorama_repair_geometry_damaged');
  if (!panoramaCompletedPoles.every((pole) => POLES.includes(pole)))
    throw failure('panorama_repair_record_damaged');
  return Object.fromEntries(panoramaCompletedPoles.map((pole) => [pole, [panoramaRepairGeometry]]));
}

/** A recipe without its poles: two requests of one geometry differ in nothing else. */
export const panoramaRepairGeometryOf = (recipe: JsonObject): string =>
  JSON.stringify({ ...recipe, poles: [] });

export function panoramaRecipeCompleted(provenance: unknown, recipe: JsonObject): boolean {
  const history = panoramaRepairHistory(provenance);
  const geometry = panoramaRepairGeometryOf(recipe);
  return (recipe.poles as string[]).every((pole) => history[pole]?.includes(geometry) ?? false);
}

function isGeometry(value: unknown): value is string {
  if (typeof value !== 'string') return false;
  try {
    const { poles } = objectOf(JSON.parse(value));
    return Array.isArray(poles) && poles.length === 0;
  } catch {
    return false;
  }
}
