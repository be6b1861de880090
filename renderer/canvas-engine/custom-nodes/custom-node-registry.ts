// The kinds of node that users and agents declare themselves. They belong to the browser profile, so every project has
// them; a node carries what it needs of its definition along.
import {
  type CustomNodeDataType,
  customNodeContract,
  customNodeRegistrationKey,
  isPortList,
  normalizeCustomNodeFormats,
} from '../../../config/canvas-model/kinds/custom-nodes.ts';
import { DRAWING_ANIMATION_PRESET } from '../../../config/contracts/drawingAnimation.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isNonBlank, isObject, listOf, textOf } from '../../../config/contracts/json-values.ts';
import type { CustomNodeDefinition } from './custom-node-definition.ts';
import { customNodeFunction } from './custom-node-snapshot.ts';

/** What came from a form, a tool or a file. */
export type CustomNodeDraft = { [Member in keyof CustomNodeDefinition]?: unknown };

/**
 * All definitions are stored as one JSON text under a single key. Listing parses that text, while
 * saving and removing write the whole list anew and fire an event. Import goes through the same
 * save as a single draft, but with fewer checks and without the search for an equivalent.
 */
export interface CustomNodeRegistry {
  listCustomNodeDefinitions(): readonly CustomNodeDefinition[];
  saveCustomNodeDefinition(draft: CustomNodeDraft): CustomNodeDefinition;
  findCustomNodeDefinition(id: string): CustomNodeDefinition | undefined;
  removeCustomNodeDefinition(id: string): void;
  exportCustomNodeDefinitions(): string;
  importCustomNodeDefinitions(text: string): CustomNodeDefinition[];
  /** What agents aren't told yet and would be told by such a file, word by word. */
  newWordsIn(text: string): string;
  subscribeCustomNodeRegistry(listener: () => void): () => void;
}

type RegistryPage = Pick<
  Window,
  'localStorage' | 'addEventListener' | 'removeEventListener' | 'dispatchEvent'
>;

const STORAGE_KEY = 'quillion.custom-node-definitions.v1';
const CHANGE_EVENT = 'quillion:custom-node-registry-changed';
const EXPORT_SCHEMA = 'fabrio.custom-nodes.v1';
const { textLimits, maxFormats } = customNodeContract;

export function createCustomNodeRegistry(
  page: () => RegistryPage | undefined = () => globalThis.window,
  now: () => number = Date.now,
): CustomNodeRegistry {
  // The last parsed text and its result. As long as the stored text is the same, callers get the
  // same array, so they can compare it by identity.
  let read: { text: string; definitions: readonly CustomNodeDefinition[] } | null = null;

  function list(): readonly CustomNodeDefinition[] {
    // Without a page or a stored value the list is empty.
    const text = page()?.localStorage.getItem(STORAGE_KEY) ?? '[]';
    if (read?.text === text) return read.definitions;
    try {
      const stored = listOf(JSON.parse(text)).filter(isDefinition).map(inFullForm);
      read = { text, definitions: stored };
      return stored;
    } catch {
      read = null;
      return [];
    }
  }

  function write(definitions: readonly CustomNodeDefinition[]): void {
    const open = page();
    if (!open) return;
    // If storing throws, for instance because the quota is used up, the kept result stays and no
    // event is fired.
    open.localStorage.setItem(STORAGE_KEY, JSON.stringify(definitions));
    read = null;
    // The browser sends its storage event only to other documents, so this window needs an event
    // of its own.
    open.dispatchEvent(new Event(CHANGE_EVENT));
  }

  const findStored = (id: string) => list().find((definition) => definition.id === id);

  // Looks for a stored definition with the same registration key. One that names no usable formats
  // is never taken as equivalent.
  const findEquivalent = (definition: CustomNodeDefinition) => {
    const key = customNodeRegistrationKey(definition);
    return list().find(
      (stored) =>
        customNodeRegistrationKey(stored) === key && normalizeCustomNodeFormats(stored.formats).length > 0,
    );
  };

  /** Whoever imports trusts the file: it may hold declarations of earlier versions. */
  function save(draft: CustomNodeDraft, isTrusted: boolean): CustomNodeDefinition {
    const time = now();
    const id = textOf(draft.id) || newDefinitionId(time);
    const previous = findStored(id);
    // A trusted draft skips the demand for formats and an explanation, but definitionOf still
    // checks its name and port types.
    if (!isTrusted) requireDeclaration(draft, previous);
    const definition = definitionOf(draft, id, time, previous);
    // Only a new, untrusted draft is matched against the others. With a known id the caller means
    // that very definition.
    const same = previous || isTrusted ? undefined : findEquivalent(definition);
    if (same) return reuse(same, draft, definition.formats);
    // A changed definition moves to the end of the list, as its old form is filtered out first.
    write([...list().filter((stored) => stored.id !== id), definition]);
    return definition;
  }

  function reuse(
    same: CustomNodeDefinition,
    { enabled }: CustomNodeDraft,
    formats: string[],
  ): CustomNodeDefinition {
    // A disabled equivalent isn't switched on silently: the draft has to say whether it shall be
    // enabled.
    if (!same.enabled && enabled === undefined) throw failure('CUSTOM_NODE_DISABLED', { id: same.id });
    const isEnabled = enabled === undefined ? same.enabled : enabled === true;
    // Compared as joined text, so the order counts: glb,gltf differs from gltf,glb.
    const isSame = isEnabled === same.enabled && String(same.formats) === String(formats);
    // Takes over only the formats and the enabled state; the stored name and texts stay. The
    // stored id goes along, so the second save finds a previous definition and doesn't search for
    // an equivalent again.
    return isSame ? same : save({ ...same, formats, enabled: isEnabled }, false);
  }

  return Object.freeze({
    listCustomNodeDefinitions: list,
    saveCustomNodeDefinition: (draft) => save(draft, false),
    // The drawing preset is answered from code before the store is asked, so a stored definition
    // with its id can't replace it here.
    findCustomNodeDefinition: (id) =>
      id === DRAWING_ANIMATION_PRESET.id ? DRAWING_ANIMATION_PRESET : findStored(id),
    removeCustomNodeDefinition: (id) => write(list().filter((stored) => stored.id !== id)),
    exportCustomNodeDefinitions: () =>
      JSON.stringify({ schema: EXPORT_SCHEMA, definitions: list() }, null, 2),
    // Saved one after the other, each with its own write and event. If an id occurs twice in the
    // file, the later definition wins.
    importCustomNodeDefinitions: (text) => definitionsIn(text).map((definition) => save(definition, true)),
    newWordsIn: (text) =>
      definitionsIn(text)
        .flatMap((definition) => {
          const [words, known] = [wordsOf(definition), findStored(textOf(definition.id))];
          // Words that agents know count as new again when the stored definition is disabled and
          // the file enables it.
          const isBack = known?.enabled === false && definition.enabled === true;
          return known && words === wordsOf(known) && !isBack ? [] : words;
        })
        .join('\n\n'),
    subscribeCustomNodeRegistry(listener) {
      const open = page();
      if (!open) return () => {};
      const onStored = ({ key }: StorageEvent) => {
        if (key !== STORAGE_KEY) return;
        read = null;
        listener();
      };
      // The first event tells of changes in this window, the second of those in other documents of
      // the profile.
      open.addEventListener(CHANGE_EVENT, listener);
      open.addEventListener('storage', onStored);
      return () => {
        open.removeEventListener(CHANGE_EVENT, listener);
        open.removeEventListener('storage', onStored);
      };
    },
  } satisfies CustomNodeRegistry);
}

export const customNodeRegistry = createCustomNodeRegistry();

/**
 * Tests only the outer shape; single members are checked on saving. Text that isn't JSON fails
 * with the parser's own error.
 */
function definitionsIn(text: string): CustomNodeDraft[] {
  const file: unknown = JSON.parse(text);
  if (!isObject(file) || !Array.isArray(file.definitions) || !file.definitions.every(isObject)) {
    throw failure('CUSTOM_NODE_IMPORT_INVALID');
  }
  return file.definitions;
}

/** As agents read it: words may also stand in an id, or in the endings of files. */
const wordsOf = ({ id, name, formats, description, instruction }: CustomNodeDraft): string =>
  [
    OWN_ID.test(textOf(id)) ? '' : id,
    name,
    normalizeCustomNodeFormats(formats).join(' '),
    description,
    instruction,
  ]
    .map(textOf)
    .filter(isNonBlank)
    .join('\n');

type StoredDefinition = Pick<CustomNodeDefinition, 'id' | 'name'> & CustomNodeDraft;

/**
 * An id and a name are the least a stored entry needs; inFullForm fills in the rest.
 */
const isDefinition = (stored: unknown): stored is StoredDefinition =>
  isObject(stored) && typeof stored.id === 'string' && typeof stored.name === 'string';

/** Earlier versions stored less. */
const inFullForm = (stored: StoredDefinition): CustomNodeDefinition => ({
  ...stored,
  ...customNodeFunction(stored),
  enabled: stored.enabled !== false,
  createdAt: Number(stored.createdAt) || 0,
  updatedAt: Number(stored.updatedAt) || 0,
});

/**
 * Matches generated ids such as custom-node:1000:4fzyo8. They carry no words, so wordsOf leaves
 * them out.
 */
const OWN_ID = /^custom-node:\d+:\w{1,6}$/;
const newDefinitionId = (time: number): string =>
  `custom-node:${time}:${Math.random().toString(36).slice(2, 8)}`;

/** A new function says what it does and with which files; an old one that named none may stay so. */
function requireDeclaration(draft: CustomNodeDraft, previous: CustomNodeDefinition | undefined): void {
  // A stored definition without usable formats may be saved again without any, which a new one may
  // not.
  const isOld = previous !== undefined && normalizeCustomNodeFormats(previous.formats).length === 0;
  const formats = normalizeCustomNodeFormats(draft.formats ?? previous?.formats);
  const given = listOf(draft.formats);
  // Each format is normalized alone, so one that comes to nothing fails the draft instead of
  // vanishing from the list unnoticed.
  const isEachOne = given.every((format) => normalizeCustomNodeFormats([format]).length === 1);
  if ((formats.length === 0 && !isOld) || given.length > maxFormats || !isEachOne) {
    throw failure('CUSTOM_NODE_FORMATS_REQUIRED');
  }
  const isExplained = [draft.description, draft.instruction].some((text) => textOf(text).trim() !== '');
  // Only a new definition must explain itself, by a description or an instruction that isn't
  // blank. A change may leave both out and keeps the stored texts.
  if (!previous && !isExplained) throw failure('CUSTOM_NODE_FUNCTION_REQUIRED');
}

function definitionOf(
  draft: CustomNodeDraft,
  id: string,
  time: number,
  previous: CustomNodeDefinition | undefined,
): CustomNodeDefinition {
  // Types left out pass, since the stored ones or the default take their place. The cast in ports
  // below relies on this check.
  for (const types of [draft.inputTypes, draft.outputTypes]) {
    if (types !== undefined && !isPortList(types)) throw failure('CUSTOM_NODE_PORT_TYPES_INVALID');
  }
  const name = textOf(draft.name).trim().slice(0, textLimits.name);
  if (name === '') throw failure('CUSTOM_NODE_NAME_REQUIRED');
  // Only a text that is left out or null falls back to the stored one; an empty string replaces
  // it.
  const text = (member: 'description' | 'instruction') =>
    textOf(draft[member] ?? previous?.[member])
      .trim()
      .slice(0, textLimits[member]);
  const ports = (member: 'inputTypes' | 'outputTypes') =>
    (draft[member] as CustomNodeDataType[] | undefined) ?? previous?.[member] ?? ['asset'];
  // An unknown preview kind raises no error: the stored kind is kept, or none for a new
  // definition.
  const preview = customNodeContract.previewKinds.find((kind) => kind === draft.previewKind);
  return {
    id,
    name,
    description: text('description'),
    instruction: text('instruction'),
    inputTypes: ports('inputTypes'),
    outputTypes: ports('outputTypes'),
    formats: normalizeCustomNodeFormats(draft.formats ?? previous?.formats),
    previewKind: preview ?? previous?.previewKind ?? 'none',
    enabled: typeof draft.enabled === 'boolean' ? draft.enabled : (previous?.enabled ?? true),
    createdAt: previous?.createdAt ?? time,
    updatedAt: time,
  };
}
