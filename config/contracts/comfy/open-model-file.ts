// A shipped workflow can't know which models a person has. "checkpoints/*" asks for any file of that folder.

export const isAnyModelFile = (name: unknown): name is string =>
  typeof name === 'string' && /^[\w-]+\/\*$/.test(name);
