// What the "manifest.json" of a plug-in package says, checked rule by rule: one that breaks any is no package.
import { lstatSync, statSync } from 'node:fs';
import { basename, isAbsolute, join } from 'node:path';
import { productApprovalHint } from '../../../config/contracts/agents/product-approval.ts';
import {
  isFiniteNumber,
  isNonBlank,
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import {
  PLUGIN_PACKAGE_LIMITS as LIMITS,
  type LocalizedText,
  PLUGIN_METHOD_PATTERN,
  PLUGIN_RUNTIME_NAME_PATTERN,
  PLUGIN_VERSION_PATTERN,
  type PluginAgentTool,
  type PluginKind,
  pluginPackageArguments,
  pluginPackageId,
} from '../../../config/contracts/plugins/plugin-packages.ts';
import { ensureContained } from '../../files/contained-path.ts';

export interface ParsedPluginPackage {
  readonly id: string;
  readonly kind: PluginKind;
  readonly version: string;
  /** With forward slashes; empty for a program. */
  readonly entry: string;
  /**
   * Empty for a page, which has an entry instead.
   */
  readonly command: string;
  readonly args: readonly string[];
  readonly agentTools: readonly PluginAgentTool[];
  readonly name: LocalizedText;
  readonly description: LocalizedText;
  readonly screenshots: readonly string[];
  readonly workflows: readonly string[];
  /**
   * Set only for a page whose manifest asks for it.
   */
  readonly displayMode?: 'launcher';
  readonly width: number;
  readonly height: number;
  readonly rootDirectory: string;
  /** Absolute; empty for a program. */
  readonly entryPath: string;
}

const VERSION = new RegExp(PLUGIN_VERSION_PATTERN);
const METHOD = new RegExp(PLUGIN_METHOD_PATTERN);
const RUNTIME_NAME = new RegExp(PLUGIN_RUNTIME_NAME_PATTERN);
/**
 * The usual width and height, and the most that a page may ask for on either side.
 */
const SIZE = { width: 350, height: 400, most: 4096 };
const MOST = { screenshots: 12, workflows: 8 };
const LANGUAGES = ['zh-CN', 'en-US'] as const;

/**
 * Checks the text of a manifest against the folder it lies in, and gives the package or throws;
 * text that isn't JSON throws from JSON.parse. The fields that all kinds share are checked first,
 * then the path splits: programs need a command, pages an entry file that exists.
 */
export function parsePluginManifest(text: string, folder: string): ParsedPluginPackage {
  const manifest = objectOf(JSON.parse(text));
  const id = pluginPackageId(manifest.id);
  const kind = parsePluginKind(manifest.kind);
  const command = textOf(manifest.command).trim();
  const agentTools = parseAgentTools(manifest);
  // The folder must bear the id as its name, so two packages beside each other can't share one id.
  if (basename(folder) !== id || !isPluginVersion(manifest.version)) throw invalid();
  const name = localized(manifest.name);
  // Only a description that is absent, null or empty text falls back to the name. One of any other
  // sort must pass as a localized text, or the whole manifest fails.
  const shared = {
    id,
    kind,
    version: manifest.version,
    agentTools,
    name,
    description: isBlank(manifest.description) ? name : localized(manifest.description),
    screenshots: relativePaths(manifest.screenshots, MOST.screenshots),
    workflows: relativePaths(manifest.workflows, MOST.workflows),
    rootDirectory: folder,
  };
  if (kind !== 'ui') {
    // A "cli" package must list at least one tool; for "mcp" an empty list will do.
    if (command === '' || (kind === 'cli' && agentTools.length === 0)) throw invalid();
    const args = pluginPackageArguments(manifest.args);
    // Programs get the usual size, whatever the manifest says.
    const { width, height } = SIZE;
    return { ...shared, entry: '', entryPath: '', command, args, width, height };
  }
  const entry = isText(manifest.entry) ? manifest.entry.replaceAll('\\', '/') : '';
  if (!isRelativePath(entry)) throw invalid();
  // Checked again as a path on disk, after the check of the text alone.
  const entryPath = ensureContained(folder, join(folder, entry));
  // lstat doesn't follow links, so an entry that is itself a link is refused like a folder.
  if (!lstatSync(entryPath).isFile()) throw new Error('plugin_entry_missing');
  return {
    ...shared,
    entry,
    entryPath,
    command: '',
    args: [],
    ...(manifest.displayMode === 'launcher' && { displayMode: 'launcher' as const }),
    width: side(manifest.width, SIZE.width),
    height: side(manifest.height, SIZE.height),
  };
}

export const isPluginVersion = (value: unknown): value is string => isText(value) && VERSION.test(value);

/**
 * A missing or unknown kind counts as a page, and so has to have an entry file.
 */
export const parsePluginKind = (value: unknown): PluginKind =>
  value === 'mcp' || value === 'cli' ? value : 'ui';

/** The tools under "agent", or else those of the manifest itself. */
export function parseAgentTools(manifest: JsonObject): PluginAgentTool[] {
  // The first that is an array wins, even an empty one: an empty list under "agent" hides the
  // methods of the manifest.
  const listed = [objectOf(manifest.agent).methods, manifest.methods].find(Array.isArray) ?? [];
  // One more than allowed is enough to notice that there are too many, without parsing a list of
  // any length.
  const tools = listed.slice(0, LIMITS.methods + 1).map(parseAgentTool);
  // Tools are told apart by name, so a repeated name makes this set smaller than the list and
  // fails the manifest.
  const names = new Set(tools.map(({ name }) => name));
  if (tools.length > LIMITS.methods || names.size !== tools.length) throw invalidTools();
  return tools;
}

/**
 * A name, description, runtime name or schema that doesn't fit throws, and one bad tool fails the
 * whole manifest. Texts that are too long are cut instead, and a timeout is brought into range.
 */
function parseAgentTool(value: unknown): PluginAgentTool {
  const { name, mutates, runtimeName, inputSchema, timeoutMs, ...tool } = objectOf(value);
  const description = textOf(tool.description).trim().slice(0, LIMITS.toolDescription);
  if (!isText(name) || !METHOD.test(name) || description === '') throw invalidTools();
  const own = isNonBlank(runtimeName) ? runtimeName.trim().slice(0, LIMITS.runtimeName) : undefined;
  if (own !== undefined && !RUNTIME_NAME.test(own)) throw invalidTools();
  if (inputSchema !== undefined && !isSchema(inputSchema)) throw invalidTools();
  // Whether approval is required follows from the tool's name; a field of that kind in the
  // manifest is ignored. Only a literal true counts as mutating.
  return {
    name,
    description,
    mutates: mutates === true,
    requiresApproval: productApprovalHint(name),
    ...(own !== undefined && { runtimeName: own }),
    ...(inputSchema !== undefined && { inputSchema }),
    ...(isFiniteNumber(timeoutMs) && {
      timeoutMs: Math.min(LIMITS.timeoutMaximumMs, Math.max(LIMITS.timeoutMinimumMs, Math.round(timeoutMs))),
    }),
  };
}

/**
 * Measured in bytes of UTF-8 and not in characters, so a letter outside ASCII counts more than
 * once.
 */
const isSchema = (value: unknown): value is JsonObject =>
  isObject(value) && Buffer.byteLength(JSON.stringify(value)) <= LIMITS.inputSchemaBytes;

/** One text stands for both languages. */
function localized(value: unknown): LocalizedText {
  if (isNonBlank(value)) return { 'zh-CN': value.trim(), 'en-US': value.trim() };
  const texts = objectOf(value);
  // Languages other than these two are dropped. One of them is enough, so the result may lack the
  // other.
  const known = LANGUAGES.flatMap((language) => {
    const text = texts[language];
    return isNonBlank(text) ? [[language, text.trim()] as const] : [];
  });
  if (known.length === 0) throw new Error('plugin_manifest_locale_invalid');
  return Object.fromEntries(known);
}

const isBlank = (value: unknown) => value === undefined || value === null || value === '';

/**
 * Unfit paths are dropped without an error, unlike an unfit entry. The cut comes last, so they
 * don't use up places.
 */
export const relativePaths = (value: unknown, most = MOST.screenshots): string[] =>
  listOf(value)
    .filter(isNonBlank)
    .map((path) => path.replaceAll('\\', '/'))
    .filter(isRelativePath)
    .slice(0, most);

/**
 * Expects forward slashes, since ".." is looked for between them: "a/../b" is refused, "a..b" is
 * not. The drive letter has its own test because isAbsolute knows "C:" only on Windows.
 */
const isRelativePath = (path: string): boolean =>
  path !== '' && !isAbsolute(path) && !/^[a-z]:/i.test(path) && !path.split('/').includes('..');

/**
 * Rounds and keeps within 1 and 4096: 5000 becomes 4096, and 0.2 becomes 1. Zero, negative numbers
 * and anything that isn't a number give the usual size.
 */
const side = (value: unknown, otherwise: number): number =>
  isFiniteNumber(value) && value > 0 ? Math.min(SIZE.most, Math.max(1, Math.round(value))) : otherwise;

/** When the package last changed, for whoever lists it. */
export const folderTime = (folder: string): number => Math.round(statSync(folder).mtimeMs);

const invalid = () => new Error('plugin_manifest_invalid');
const invalidTools = () => new Error('plugin_manifest_agent_tools_invalid');
