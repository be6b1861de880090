// Some nodes of ComfyUI run what they are given as code, or fetch and write where it says.
import { isText, type JsonObject, objectOf } from '../json-values.ts';

/** Also as one word: "pythoncode". */
const CODE = [
  '(?:py|python|js|javascript|source|user|custom|shell|bash|system)?(?:code|script|command)s?',
  'py|python|js|javascript|lua|[a-z]*jinja|lambda|eval|evaluate|exec|execute|subprocess',
  'cmd|shell|bash|powershell|terminal',
].join('|');
/** Out of repositories, packs of nodes load models with the code that lies beside them. */
const OTHERS = 'expression|formula|repo|repository';
const PLACES = 'url|uri|webhook|endpoint|path|dir|directory|folder|[a-z]+(?:path|url)|(?:url|path|folder)s';
const wordsOf = (some: string) => new RegExp(`(?:^|[^a-z])(?:${some})(?![a-z])`, 'i');
const RUNS = wordsOf([CODE, OTHERS, PLACES].join('|'));

/** Told by the name of the input, with that of its node where it is known. */
export const isRunningInput = (name: string): boolean => RUNS.test(inWords(name));

const inWords = (name: string): string =>
  name.replaceAll(/(?<=[a-z\d])(?=[A-Z])/g, ' ').replaceAll(NO_CODE, '');

/** Nobody runs these. */
const NO_CODE = /(?<![a-z])(?:qr|bar|time|zip|colou?r|hex|lang|language|country)[ _-]?codes?(?![a-z])/gi;

const RUNS_CODE = wordsOf(CODE);

/** Of these, those that can do anything: all others only name a place or calculate. */
export const isCodeInput = (name: string): boolean => RUNS_CODE.test(inWords(name));

const OF_FILES = wordsOf(
  '[a-z]*(?:names?|files?|paths?|dirs?|folders?|prefix|suffix)|directory|ext|extension|format|location|destination',
);

/** It says where a file goes, or what it is called. */
export const isFileInput = (name: string): boolean => OF_FILES.test(inWords(name));

const DELETES = wordsOf('(?:delete|unlink)|remove[ _]?(?:files?|folders?|dir|directory|path)');

export const isDeletingNode = (name: string): boolean => DELETES.test(inWords(name));

const OF_ADDRESSES = wordsOf(
  '[a-z]*url|urls|uri|webhook|endpoint|host|hostname|domain|address|server|api[_ ]?base|recipients?|e?mail',
);

/** It says whom its node speaks to. */
export const isAddressInput = (name: string): boolean => OF_ADDRESSES.test(inWords(name));

const OF_ACCOUNTS = wordsOf(
  '(?:api|access|auth|bot|bearer|hf)[ _]?(?:key|token)|secret|password|credentials?',
);

/** Whose account its node uses at a service. */
export const isAccountInput = (name: string): boolean => name === 'token' || OF_ACCOUNTS.test(inWords(name));

/** By its ending, or by a folder whose files ComfyUI, its manager, Python or Git run or follow. */
export const PROGRAM =
  /\.(?:py[cdw]?|so|dll|m?js|sh|bat|cmd|ps1|vbs|exe)\s*$|(?:^|[\\/])(?:custom_nodes|extra_model_paths|startup-scripts|user[\\/](?:default|__manager)|site-packages|\.git)(?:[\\/.]|$)/i;

/** The whole text is one: "Logo for three.js" only ends like it. */
export const isProgramPath = (text: string): boolean =>
  PROGRAM.test(text) && !/\s/.test(text.trim().split(/[\\/]/).at(-1)!);

export const OUTSIDE = /(?:^|[\\/])\.\.(?:[\\/]|$)/;

/** From the root of a disk, or from its user's own folder. */
export const ELSEWHERE = /^\s*(?:[\\/~]|[a-z]:)/i;

const OF_NODES = ['class_type', 'type'];
const SLOTS = ['inputs', 'outputs'];
const WIDGETS = ['widgets_values', 'widgetValues'];
const WITHOUT_TEXTS =
  /^(?:IMAGE|MASK|LATENT|MODEL|CLIP|CLIP_VISION|CLIP_VISION_OUTPUT|VAE|CONDITIONING|CONTROL_NET|STYLE_MODEL|UPSCALE_MODEL|LORA_MODEL|AUDIO|VIDEO|MESH|NOISE|SAMPLER|SIGMAS|GUIDER|DEPENDENCIES|XY|INT|FLOAT|BOOLEAN)$/;

/** By what an output of a node says of itself. Packs of nodes have types of their own for what is a text after all. */
export const carriesText = (type: unknown): boolean =>
  type !== undefined && !WITHOUT_TEXTS.test(String(type));

/** Somebody's words may stand in it, or be heard. */
export const isMedium = (type: unknown): boolean =>
  /^(?:IMAGE|MASK|LATENT|AUDIO|VIDEO|MESH)$/.test(String(type));

const IN_LIST = /^(?:\d+|-)$/;

/**
 * Whether a part of a workflow, in any of its forms, holds a node, or what such a node runs. `names` lead to it. The editor
 * stores values without names: nobody can tell of their texts what they do.
 */
export function holdsRunningPart(names: readonly string[], value: unknown): boolean {
  if (typeof value === 'object' && value !== null) {
    return Object.entries(value).some(([name, member]) => holdsRunningPart([...names, name], member));
  }
  const [last = ''] = names.slice(-1);
  const has = (some: readonly string[]) => names.some((name) => some.includes(name));
  if (names.some(isRunningInput) || leadsElsewhere(names, value)) return true;
  if (typeof value !== 'string') return false;
  const leadsOut = PROGRAM.test(value) || OUTSIDE.test(value) || (isFileInput(last) && ELSEWHERE.test(value));
  if (leadsOut || isAddressInput(last) || isAccountInput(last)) return true;
  if (OF_NODES.includes(last)) return !has(SLOTS);
  return has(WIDGETS) && IN_LIST.test(last);
}

/** The editor links nodes by their numbers, and those of their inputs: one of them may bring a text to where it is run. */
function leadsElsewhere(names: readonly string[], value: unknown): boolean {
  if (value === null || value === undefined) return false;
  const [list = '', place = '', member = ''] = names.slice(-3);
  if (names.includes('links')) return true;
  if (list === 'nodes') return member === 'id';
  const isSlot = SLOTS.includes(list) && IN_LIST.test(place);
  return isSlot && (member === 'link' || (member === 'name' && isRunningInput(String(value))));
}

/** What other nodes of a workflow may lead to where it is run. Without a running ComfyUI nobody can tell which of their outputs are texts. */
export function textsLedToRun(workflow: unknown): JsonObject {
  const { extra, ...nodes } = objectOf(workflow);
  const graph = { ...nodes, ...objectOf(objectOf(extra).api_prompt) };
  const found: JsonObject = {};
  const inputsOf = (id: string) => Object.entries(objectOf(objectOf(graph[id]).inputs));
  const follow = (value: unknown): void => {
    const id = Array.isArray(value) ? String(value[0]) : '';
    if (!Object.hasOwn(graph, id) || Object.hasOwn(found, id)) return;
    const inputs = inputsOf(id);
    found[id] = inputs.filter(([, given]) => isText(given));
    for (const [, given] of inputs) follow(given);
  };
  for (const id of Object.keys(graph)) {
    const { class_type: type } = objectOf(graph[id]);
    for (const [name, value] of inputsOf(id)) if (isRunningInput(`${type} ${name}`)) follow(value);
  }
  return found;
}
