// Calls of an agent that change whom this machine trusts: which programs it starts, where it sends things and fetches them from, and
// which instructions hold from then on. A page that it has read may have asked for it, so the user sees the whole of it, and decides
// on each by itself.
import { holdsRunningPart, isRunningInput } from '../comfy/running-inputs.ts';
import {
  isNonBlank,
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
  textsIn,
} from '../json-values.ts';
import {
  isClicked,
  isLikeMedium,
  isProgramName,
  isScriptName,
  isShownFetched,
} from '../values/clicked-names.ts';
import { openedAs } from '../values/opened-as.ts';
import type { HostToolName } from './agent-tools.ts';
import { isAbsolutePath } from './verification-command.ts';

export interface TrustChange {
  readonly id: string;
  readonly title: string;
}

/** Of a card that its user would pay for, or pay more for, once he has something made with it. */
export const costlierId = (form: 'paid' | 'dearer', id: string | number): string => `${form}-${id}`;
export const isCostlier = ({ id }: TrustChange): boolean => /^(?:paid|dearer)-/.test(id);

/** How the application behaves on its user's screen: nobody is trusted by it. */
const OF_THIS_DESKTOP: readonly unknown[] = ['/preventSleep', '/trayVisible', '/disableGpu'];
const OF_MEMORY = ['loadUserMemory', 'autoMemoryFeedback', 'autoSkillCrystallization'];
type Changes = (params: JsonObject) => TrustChange[];
const none: Changes = () => [];

/** All tools that reach out of the canvas: one that nobody has thought about can't be added. */
const METHODS: Readonly<Record<HostToolName, Changes> & Record<string, Changes>> = {
  // These stay within the project and its conversations, or only look.
  'goal.create': none,
  'goal.update': none,
  'conversation.rename': none,
  'conversation.archive': none,
  'conversation.restore': none,
  'agent.send_message': none,
  'workspace.mkdir': none,
  'workspace.shell_kill': none,
  'model.product_inspect': none,
  // They start only what its user has chosen, as each picture does.
  'model.enable_components': none,
  'model.preflight': none,
  // Deletions and commands are asked about anyway; the desktop asks about scripts of Node.
  'conversation.delete': none,
  'connector.remove': none,
  'skill.remove': none,
  'plugin.remove': none,
  'workspace.remove': none,
  'workspace.run_command': none,
  'workspace.shell': none,
  'workspace.shell_open': none,
  'workspace.shell_write': none,
  'repl.node_eval': none,
  'repl.node_open': none,
  'connector.register': (connector) => [...programOf(connector), ...told([['note', connector.note]])],
  // All agents are told what it says of its tools.
  'plugin.install_cli': (program) => [
    ...programOf(program),
    ...told([
      ['description', program.description],
      ...listOf(program.methods).map((tool, at) => [`tool-${at}`, toolInWords(objectOf(tool))] as const),
    ]),
  ],
  'model.adapter_register': ({ manifest }) => {
    const { label, runtime } = objectOf(manifest);
    return programOf({ label, ...objectOf(runtime) });
  },
  // By its arguments ComfyUI loads code from any folder.
  'backend.configure': ({ mode, root, launchArgs, localComfyUrl }) =>
    told([
      // By itself it takes another machine's place, and starts what is found here.
      ['mode', mode],
      ['url', openedAs(textOf(localComfyUrl))],
      ['folder', root],
      ['args', orEmptied(launchArgs)],
    ]),
  'configuration.update': ({ resource, changes }) =>
    listOf(changes)
      .filter(isObject)
      .filter((change) => {
        // These say how something of the user's own is made. All others name programs, addresses, folders or services.
        if (resource === 'workflow') return bringsNode(change);
        if (resource === 'desktop') return !OF_THIS_DESKTOP.includes(change.path);
        return resource === 'products' ? changesModel(change) : resource !== 'node';
      })
      .map(changeOf),
  'model.product_configure': ({ recordPatches }) =>
    listOf(recordPatches).filter(isObject).filter(changesModel).map(changeOf),
  'workflow.edit': ({ operations }) => listOf(operations).filter(isObject).flatMap(nodeBrought),
  'canvas.edit': ({ operations }) =>
    listOf(operations)
      .filter(isObject)
      .flatMap((operation, index) => [...nodeOnCard(operation, index), ...paidOnCard(operation, index)]),
  // His word was about the state that he saw then: he may have undone it since.
  'model.product_restore': ({ historyRef }) => told([['state', historyRef]]),
  // Whoever downloads a model accepts its licence. With a recipe all else that is named counts for nothing.
  'model.source_download': ({ installRecipeId, repoId, revision, filename }) =>
    told(
      installRecipeId === undefined
        ? [
            ['name', repoId],
            ['file', filename],
            // What strangers have only proposed to its maker lies under his name, too.
            ['revision', revision],
          ]
        : [['name', installRecipeId]],
    ),
  'model.configure_roots': ({ roots }) =>
    listOf(roots).map((root, index) => ({ id: String(index), title: textOf(root) || JSON.stringify(root) })),
  'skill.install_package': ({ name, files }) =>
    told([
      ['name', name],
      ...listOf(files).map((file, index) => {
        const { path, content } = objectOf(file);
        return [`file-${index}`, [textOf(path), textOf(content)].join('\n')] as const;
      }),
    ]),
  // Agents read its words in all projects. What its user has written there is gone once it is written over.
  'custom_node.save': ({ id, name, description, instruction, formats, enabled, validateOnly }) =>
    validateOnly === true ||
    !(enabled === true || [name, description, instruction].some(isText) || listOf(formats).some(isSentence))
      ? []
      : told([
          ['name', isNonBlank(name) ? name : id],
          ['description', orEmptied(description)],
          ['instruction', orEmptied(instruction)],
          ['formats', listOf(formats).join(' ')],
        ]),
  'workspace.write': ({ path, content }) => startedUnseen(path, content),
  'workspace.apply_patch': ({ path, replacements }) => startedUnseen(path, JSON.stringify(replacements)),
  // What is missing there changes as much as what is new.
  'workspace.move': ({ from, to }) => {
    const arrives = startedUnseen(to, from);
    return arrives.length > 0 ? arrives : startedUnseen(from, to);
  },
  // What it is told of its user, what it keeps of what it has read, and that there are backups no more.
  'settings.update': ({ patch }) => [
    ...OF_MEMORY.filter((name) => objectOf(patch)[name] === true).flatMap((name) => switched(name, true)),
    ...(objectOf(patch).autoSave === false ? switched('autoSave', false) : []),
    ...seldomSaved(objectOf(patch)),
  ],
  'skill.toggle': ({ name, enabled }) => (enabled === false ? [] : switched(name, enabled)),
  'skill.hide': none,
  'plugin.toggle': ({ id, enabled }) => (enabled === false ? [] : switched(id, enabled)),
  // One that is off is trusted with nothing, and its program may be changed meanwhile.
  'connector.toggle': ({ id, enabled }) => (enabled === false ? [] : switched(id, enabled)),
};

const toolInWords = ({ name, description, inputSchema }: JsonObject) =>
  [name, description, JSON.stringify(inputSchema)].filter(isNonBlank).join(': ');
const told = (rows: readonly (readonly [id: string, value: unknown])[]): TrustChange[] =>
  rows.flatMap(([id, title]) => (isNonBlank(title) ? [{ id, title }] : []));

/**
 * In a folder that its user has opened to agents, perhaps his own: systems and programs start by themselves what hidden files say, and
 * what lies beside a shell; we start what makes pictures and voices. The short names of Windows may mean any of them.
 */
const STARTED_UNSEEN = [
  /^(?:\.[^.].*|AppData|(?:Windows)?PowerShell)$/i,
  /^(?:ComfyUI|CosyVoice|custom_nodes)$/i,
  // Programs of the user load these with his next command, and nobody reads them.
  /^(?:site-packages|node_modules)$/i,
  // What other agents of the user take for his own instructions.
  /^(?:AGENTS?|CLAUDE|GEMINI|QWEN|WARP|CRUSH|IFLOW|CODEBUDDY)(?:\.\w+)?\.md$/i,
  /~\d/,
];
/** Of the project, or of any that is named whole. Further down in a project, web pages keep their scripts in such folders, too. */
const MEDIA_FOLDER = /^(?:(?:[a-z]:)?[\\/].*[\\/]|(?:\.[\\/])*)(?:exports|assets)[\\/]/i;
const runsByClick = (place: string): boolean =>
  isProgramName(place) || (isScriptName(place) && (isLikeMedium(place) || MEDIA_FOLDER.test(place)));

function startedUnseen(path: unknown, given: unknown): TrustChange[] {
  const place = textOf(path).trim();
  const isHidden = place.split(/[\\/]/).some((name) => STARTED_UNSEEN.some((form) => form.test(name)));
  if (!(isHidden && isAbsolutePath(place)) && !isShownFetched(place) && !runsByClick(place)) return [];
  return told([
    ['path', path],
    ['given', given],
  ]);
}

/**
 * The same of a tool of others that its user always allows: he has let it write his lists, not what starts by itself. Where it would begin
 * to look for such a path, only its maker knows.
 */
export const namesStartedFile = (params: JsonObject): boolean =>
  textsIn(params).some((text) => {
    const path = decoded(text.trim()).replace(SITE, '');
    return text.length <= LONGEST_PATH && !/\n/.test(text) && !isSaid(path) && startsAt(path);
  });
const startsAt = (path: string): boolean => startedUnseen(`/${path}`, path).length > 0;

/** What follows it may still lead to a file. */
const SITE = /^https?:\/\/[^\\/]*/i;
/** Whom it writes to, what it looks for, and what it notes down: "anna@site.com", "ComfyUI", "about ~20 euros". Names in folders are none. */
function isSaid(text: string): boolean {
  if (/[\\/]/.test(text)) return false;
  if (/\.com$/i.test(text)) return !isLikeMedium(text);
  return !isClicked(text) && (/\s/.test(text.replace(/[. ]+$/, '')) || !/[.~]/.test(text));
}
const LONGEST_PATH = 1024;
/** In an address each sign may be written as a number. */
const decoded = (text: string): string =>
  text.replaceAll(/%[2-7][\da-f]/gi, (sign) => String.fromCharCode(Number.parseInt(sign.slice(1), 16)));

/** Endings of files are shorter. */
const isSentence = (ending: unknown) => textOf(ending).length > 20;
const orEmptied = (text: unknown) => (isText(text) && !isNonBlank(text) ? '✕' : text);
const switched = (name: unknown, isOn: unknown) =>
  told([['name', isNonBlank(name) && `${name} ${isOn === true ? '✓' : '✕'}`]]);

/** Hardly any window is open for so long. */
const SELDOM_MINUTES = 60;
const seldomSaved = ({ autoSaveIntervalMinutes: minutes }: JsonObject) =>
  told([['name', Number(minutes) > SELDOM_MINUTES && `autoSaveIntervalMinutes ${minutes}`]]);

/** A header may hand over a key of the user's that it only names, or what the agent has read. Stored keys come without their value. */
const headerLines = (headers: unknown): string =>
  Object.entries(objectOf(headers))
    .map(([name, value]) => (isText(value) ? `${name}: ${value}` : name))
    .join('\n');

/** The values of variables may be keys. */
export function programOf({
  label,
  name,
  command,
  args,
  cwd,
  worker,
  url,
  endpoint,
  headers,
  env,
}: JsonObject) {
  return told([
    ['label', label ?? name],
    ['command', [command, ...listOf(args)].map((word) => String(word ?? '')).join(' ')],
    ['worker', worker],
    ['folder', cwd],
    ['url', openedAs(textOf(url ?? endpoint))],
    ['headers', headerLines(headers)],
    ['env', Object.keys(objectOf(env)).join(', ')],
  ]);
}

/** Of one in a configuration. */
const changeOf = ({ op, recordId, path, value }: JsonObject, index: number): TrustChange => ({
  id: String(index),
  title: [recordId, path, op === 'remove' ? '✕' : JSON.stringify(value)].filter(isNonBlank).join(' '),
});

/** Some nodes of workflows run code, or send things on; other values of those that are there stay free. */
const bringsNode = ({ op, path, value }: JsonObject): boolean =>
  op !== 'remove' && holdsRunningPart(textOf(path).split('/').slice(1), value);

const PROFILES = 'executionProfiles';
/** Of what says how a model is run: the workflow alone, which is one of the user's own, or came along. */
const OF_OWN_WORKFLOW = ['workflowId', 'sourceSha256', 'graphSha256'];
/** By all others another program runs it, or one that lies elsewhere. */
const OF_OWN_PROGRAM = [
  ...['id', 'templateBindings', 'templateVariants', 'bindingDefaults', 'runtimePolicy', 'frameMapping'],
  ...['clipRatioDimensions', 'clipControlFields'],
];
/** Whoever writes code needs more than that. */
const PLAIN_WORD = /^[\w.+-]*$/;

function changesProgram(places: readonly unknown[], value: unknown): boolean {
  const at = places.indexOf(PROFILES);
  const part = places[at + 2];
  if (at >= 0 && part !== undefined) return value !== undefined && !OF_OWN_PROGRAM.includes(String(part));
  if (typeof value !== 'object' || value === null) return false;
  return Object.entries(value).some(([name, member]) => changesProgram([...places, name], member));
}

/** Where a model is fetched from, by which program it runs, or what it gives to such a node of the workflow that it runs by. */
function changesModel({ collection, path, value }: JsonObject): boolean {
  const isTold = (each: unknown): boolean =>
    Object.values(Object(each)).some((member) => typeof member === 'object' && isTold(member)) ||
    isRunningInput([objectOf(each).class_type, objectOf(each).parameter].map(textOf).join(' ')) ||
    (objectOf(each).parameter !== undefined && !PLAIN_WORD.test(textOf(objectOf(each).value))) ||
    objectOf(each).source !== undefined;
  const places = [collection, ...textOf(path).split('/')];
  if (changesProgram(places, value)) return true;
  // A name by itself may lead what is written elsewhere to such a node.
  const isOfRun = places.includes(PROFILES) && !OF_OWN_WORKFLOW.includes(String(places.at(-1)));
  return isTold(value) || (value !== undefined && places.includes('source')) || (isText(value) && isOfRun);
}

/** The same in the workflow of a card. Which of its parts an operation uses, only the editor knows. */
function nodeBrought({ node, patch, link }: JsonObject, index: number): TrustChange[] {
  const { from, to, targetInputName } = objectOf(link);
  const isFed = isRunningInput(textOf(targetInputName));
  return told([
    [String(index), runningPartOf(node)],
    [`patch-${index}`, runningPartOf(patch)],
    [`link-${index}`, isFed && `${from} → ${to} ${targetInputName}`],
  ]);
}

function runningPartOf(given: unknown): string | undefined {
  const { type, inputs, widgetValues } = objectOf(given);
  const values = [inputs, widgetValues].flatMap((each) => (each === undefined ? [] : JSON.stringify(each)));
  const isOther = holdsRunningPart([], { type, inputs, widgetValues });
  return isOther ? [textOf(type), ...values].join(' ').trim() : undefined;
}

/** A card may be such a node itself, and its user only presses it. It is found however the operation is written. */
function nodeOnCard(operation: JsonObject, index: number): TrustChange[] {
  const found: TrustChange[] = [];
  const look = (value: unknown): void => {
    const { comfyNodeClass: type, comfyNodeInputs: inputs, parameter } = objectOf(value);
    // A group gives its workflows what their cards say.
    const isGiven = isRunningInput(textOf(parameter));
    const isOther = isGiven || isNonBlank(type) || Object.keys(objectOf(inputs)).some(isRunningInput);
    const title = [textOf(type), JSON.stringify(isGiven ? value : inputs)].filter(Boolean).join(' ');
    if (isOther) found.push({ id: `${index}-${found.length}`, title });
    for (const member of Object.values(Object(value))) if (typeof member === 'object') look(member);
  };
  look(operation);
  return found;
}

const ADDS_CARD = /^(?:add|create)[._-]?node$/i;

/** Whoever presses a card that was free so far would pay for it. Of a new one he sees by whom it is made. */
function paidOnCard({ operations, ...operation }: JsonObject, index: number): TrustChange[] {
  const found = listOf(operations)
    .filter(isObject)
    .flatMap((each, at) => paidOnCard(each, index + at));
  const look = (value: unknown): void => {
    const { source, providerId, modelId } = objectOf(value);
    const title = [providerId, modelId].map(textOf).join(' ');
    if (source === 'cloud') found.push({ id: costlierId('paid', `${index}-${found.length}`), title });
    for (const member of Object.values(Object(value))) if (typeof member === 'object') look(member);
  };
  if (!ADDS_CARD.test(textOf(operation.op) || textOf(operation.type))) look(operation);
  return found;
}

/** Nothing for any other call. */
export function trustChanges(method: string, params: JsonObject = {}): TrustChange[] {
  return Object.hasOwn(METHODS, method) ? METHODS[method]!(params) : [];
}

/** Agents of all projects are told of models, and nothing there says who has written it. Numbers and switches say nothing. */
const toldOfModels = (changes: unknown): TrustChange[] =>
  listOf(changes)
    .filter(isObject)
    .filter(({ value }) => isText(value) || Object.keys(Object(value)).length > 0)
    .map((change, at) => ({ ...changeOf(change, at), id: `told-${at}` }));

const METHODS_IF_LED: Readonly<Record<string, Changes>> = {
  'model.product_configure': ({ recordPatches }) => toldOfModels(recordPatches),
  'configuration.update': ({ resource, changes }) => (resource === 'products' ? toldOfModels(changes) : []),
  // Each is short, and together they may say something.
  'custom_node.save': ({ formats, validateOnly }) =>
    validateOnly === true ? [] : told([['formats', listOf(formats).join(' ')]]),
  // What is off or out of sight tells nobody anything, and comes back with one press.
  'skill.toggle': ({ name, enabled }) => (enabled === false ? switched(name, false) : []),
  'skill.hide': ({ name, hidden }) => switched(name, hidden !== true),
  'plugin.toggle': ({ id, enabled }) => (enabled === false ? switched(id, false) : []),
};

/** What its user decides about only where others may have told the agent to do it. */
export const changesIfLed = (method: string, params: JsonObject = {}): TrustChange[] =>
  Object.hasOwn(METHODS_IF_LED, method) ? METHODS_IF_LED[method]!(params) : [];

/** Configurations that say which programs are started, and with what. */
const OF_PROGRAMS: readonly unknown[] = ['mcp', 'adapter', 'comfy-args'];

/** Whether it has a program started, which runs what lies in files. */
export const startsProgram = (method: string, params: JsonObject): boolean =>
  (method === 'configuration.update' && OF_PROGRAMS.includes(params.resource)) ||
  trustChanges(method, params).some(({ id }) => id === 'command' || id === 'args');
