// Reads what the plug-ins of the user and of the application say of themselves. One that can't be understood is left out.
import { type Dirent, readdirSync } from 'node:fs';
import { join, resolve } from 'node:path';
import {
  isFiniteNumber,
  isNonEmptyText,
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../config/contracts/json-values.ts';
import type { PluginManifestRecord, PluginMethodSummary } from '../../config/contracts/plugin-manifest.ts';
import { ensureContained } from '../../local-backend/files/contained-path.ts';
import { smallJsonOf, smallTextOf } from '../../local-backend/files/path-facts.ts';
import { numberWithin } from '../../local-backend/media/recipes/filter-text.ts';

export interface PluginRoots {
  userData: string;
  bundledRoot: string;
}

const MAX_MANIFEST_BYTES = 512 * 1024;
const MAX_SKILL_BYTES = 256 * 1024;
const MOST = { methods: 200, instructions: 100, nodeTypes: 30 };
const TIMEOUT = { shortest: 5000, longest: 300_000 };
/** They open no editor, whatever they say. */
const WITHOUT_EDITOR: readonly unknown[] = ['mcp', 'cli'];

/** Those of the user first; who has both of an id decides between them. */
export function loadPluginManifests({ userData, bundledRoot }: PluginRoots): PluginManifestRecord[] {
  // Both roots are read in this order and nothing is merged, so an id that occurs in both gives
  // two records.
  return [join(userData, 'Quillion', 'plugins'), bundledRoot].flatMap((root) =>
    foldersIn(root).flatMap((folder) => {
      const manifest = smallJsonOf(join(folder, 'manifest.json'), MAX_MANIFEST_BYTES);
      // The empty list makes flatMap drop a manifest that is no object or was refused.
      return (isObject(manifest) && readManifest(manifest, folder)) || [];
    }),
  );
}

function foldersIn(root: string): string[] {
  let entries: Dirent[] = [];
  try {
    entries = readdirSync(root, { withFileTypes: true });
  } catch {
    // There need not be any.
  }
  // A symbolic link to a folder doesn't count as a directory here, so linked plug-ins are not
  // listed.
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(root, name));
}

function readManifest(manifest: JsonObject, folder: string): PluginManifestRecord | undefined {
  const agent = objectOf(manifest.agent);
  // The first of the two that is an array is taken whole, even if it is empty. They are never
  // joined.
  const methods = [agent.methods, manifest.methods].find(Array.isArray) ?? [];
  const name = nameOf(manifest.name);
  // Looks at all methods, also those beyond the 200 that are kept, so one without a name further
  // down still refuses the plug-in.
  const areNamed = methods.every((method) => isText(objectOf(method).name));
  if (!manifest.id || name === '' || !areNamed) return undefined;
  // An id may be a number in the manifest. As text it gets the prefix unless it has it: "stage"
  // becomes "plugin:stage", while "core-canvas" stays as it is.
  const id = String(manifest.id);
  const skill = skillOf(objectOf(agent.skill ?? manifest.skill), folder);
  return {
    id: id.startsWith('plugin:') || id === 'core-canvas' ? id : `plugin:${id}`,
    name,
    source: 'quillion-native',
    agent: { editorSurface: !WITHOUT_EDITOR.includes(manifest.kind) && agent.editorSurface !== false },
    instructions: instructionsOf(agent.instructions ?? manifest.instructions),
    ...(skill && { skill }),
    methods: methods.slice(0, MOST.methods).map((method) => methodOf(objectOf(method))),
    nodeTypes: listOf(manifest.nodeTypes).filter(isText).slice(0, MOST.nodeTypes),
  };
}

/**
 * Plain text is taken as it stands. From a table of languages comes the Chinese name, else the
 * American English one, else the first that isn't empty. An empty result makes readManifest refuse
 * the plug-in.
 */
function nameOf(name: unknown): string {
  if (isText(name)) return name;
  const names = objectOf(name);
  return textOf([names['zh-CN'], names['en-US'], ...Object.values(names)].find(isNonEmptyText));
}

const instructionsOf = (given: unknown): string[] =>
  isText(given) ? [given] : listOf(given).filter(isText).slice(0, MOST.instructions);

function methodOf(method: JsonObject): PluginMethodSummary {
  const { name, description, inputSchema, timeoutMs } = method;
  // Only a literal true counts. What mutates requires approval even if the manifest says
  // otherwise.
  const mutates = method.mutates === true;
  return {
    name: String(name),
    description: textOf(description),
    mutates,
    requiresApproval: mutates || method.requiresApproval === true,
    ...(isObject(inputSchema) && { inputSchema }),
    ...(isFiniteNumber(timeoutMs) && {
      timeoutMs: numberWithin(Math.round(timeoutMs), TIMEOUT.shortest, TIMEOUT.longest),
    }),
  };
}

/** An agent reads the text: it comes from the plug-in's own folder, through no link. */
function skillOf({ entry }: JsonObject, folder: string): PluginManifestRecord['skill'] {
  if (!isText(entry)) return undefined;
  // Stays undefined when the file can't be reached within the folder. The skill is then still
  // listed by its entry, without content, so one bad path doesn't cost the whole plug-in.
  let content: string | undefined;
  try {
    content = smallTextOf(ensureContained(folder, resolve(folder, entry)), MAX_SKILL_BYTES);
  } catch {
    // It lies elsewhere.
  }
  return { entry, load: 'on-demand', ...(content !== undefined && { content }) };
}
