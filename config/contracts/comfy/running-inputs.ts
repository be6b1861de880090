// Some nodes of ComfyUI run what they are given as code, or fetch and write where it says.

const WORDS =
  'code|script|python|javascript|lambda|eval|exec|execute|expression|formula|command|cmd|shell|url|uri|webhook|endpoint|path|dir|directory|folder';
const RUNS = new RegExp(`(?:^|[^a-z])(?:${WORDS})(?![a-z])`, 'i');

/** Told by the name of the input, with that of its node where it is known. */
export const isRunningInput = (name: string): boolean => RUNS.test(name);
