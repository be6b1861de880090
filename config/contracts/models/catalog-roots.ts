// Remembers beside each model record under which folders it was indexed. The binding belongs to the object: it does not
// survive JSON or a copy, so whoever hands out a changed copy retains it.

const rootsOf = new WeakMap<object, readonly string[]>();

export function bindModelCatalogRoots<Model extends object>(
  models: readonly Model[],
  roots: readonly string[],
): readonly Model[] {
  for (const model of models) rootsOf.set(model, roots);
  return models;
}

export function modelCatalogRootsFor(model: object): readonly string[] | undefined {
  return rootsOf.get(model);
}

export function retainModelCatalogRoots<Copy extends object>(model: object, copy: Copy): Copy {
  const roots = rootsOf.get(model);
  if (roots) rootsOf.set(copy, roots);
  return copy;
}
