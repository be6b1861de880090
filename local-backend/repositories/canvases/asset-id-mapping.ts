// Assets under other ids: follows the same table as everybody who looks for the media of a node.
import {
  ASSET_ID_LISTS,
  FIXED_KIND_FIELDS,
  MEDIA_ASSET_ID_FIELDS,
} from '../../../config/canvas-model/kinds/asset-fields.ts';
import { isObject } from '../../../config/contracts/json-values.ts';

/** Ids that the map doesn't know stay. */
export function withAssetIds<Value>(value: Value, ids: ReadonlyMap<string, string>): Value {
  const next = <Id>(id: Id): Id | string => (typeof id === 'string' && ids.get(id)) || id;
  function rewrite(current: unknown): unknown {
    if (Array.isArray(current)) return current.map(rewrite);
    if (!isObject(current)) return current;
    return Object.fromEntries(
      Object.entries(current).map(([name, member]) => {
        if (MEDIA_ASSET_ID_FIELDS.has(name) || FIXED_KIND_FIELDS.has(name)) return [name, next(member)];
        const isList = ASSET_ID_LISTS.has(name) || name === 'hiddenAssetIds';
        if (isList && Array.isArray(member)) return [name, member.map(next)];
        if (name === 'assetFolderAssignments' && isObject(member)) {
          return [name, Object.fromEntries(Object.entries(member).map(([id, folder]) => [next(id), folder]))];
        }
        return [name, rewrite(member)];
      }),
    );
  }
  return rewrite(value) as Value;
}
