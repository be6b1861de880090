// Whether two projects of the clip editor are the same work. An editor adds empty lists, and knows the files that were handed to
// it: neither is an edit.
import {
  equalJson,
  isFiniteNumber,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../config/contracts/json-values.ts';

export interface DeliveredMedia {
  readonly assetId: string;
  readonly name: string;
  readonly size: number;
}

const LISTS = ['markers', 'motionCompositions', 'motionInstances', 'generatedShaders'] as const;

export function alignBrevloProjectPair(
  one: JsonObject,
  other: JsonObject,
  delivered: ReadonlyMap<string, DeliveredMedia> = new Map(),
): [JsonObject, JsonObject] {
  let [first, second] = [one, other];
  for (const name of LISTS) {
    if (first[name] === undefined && isEmptyList(second[name])) first = { ...first, [name]: second[name] };
    if (second[name] === undefined && isEmptyList(first[name])) second = { ...second, [name]: first[name] };
  }
  return [delivered.size > 0 ? withDelivered(first, delivered) : first, second];
}

/** An editor need not note that it has got a file. */
export const isSameProject = (
  one: JsonObject,
  other: JsonObject,
  delivered: ReadonlyMap<string, DeliveredMedia> = new Map(),
): boolean => [new Map(), delivered].some((files) => equalJson(...alignBrevloProjectPair(one, other, files)));

const isEmptyList = (value: unknown) => Array.isArray(value) && value.length === 0;

/** As the editor shows media whose files it has got. */
function withDelivered(project: JsonObject, delivered: ReadonlyMap<string, DeliveredMedia>): JsonObject {
  const library = objectOf(project.mediaLibrary);
  const items = listOf(library.items).map((item) => {
    if (!isObject(item)) return item;
    const file = delivered.get(String(item.id));
    const metadata = objectOf(item.metadata);
    if (!file || metadata.canvasAssetId !== file.assetId || item.name !== file.name) return item;
    const { lastModified } = objectOf(item.sourceFile);
    return {
      ...item,
      isPlaceholder: false,
      sourceFile: {
        ...objectOf(item.sourceFile),
        name: file.name,
        size: file.size,
        lastModified: isFiniteNumber(lastModified) ? lastModified : 0,
      },
      metadata: { ...metadata, fileSize: file.size },
    };
  });
  return { ...project, mediaLibrary: { ...library, items } };
}
