// What a plug-in package may be called and hold, and how one is told of: the same for whoever installs it and whoever lists it.
import { CATALOG_ADAPTER_ID_PATTERN } from '../agents/connector-contract.ts';
import { isNonBlank, type JsonObject, listOf } from '../json-values.ts';

export const PLUGIN_PACKAGE_ID_PATTERN = CATALOG_ADAPTER_ID_PATTERN;
/** A namespace, a dot, and a name that may hold further dots. */
export const PLUGIN_METHOD_PATTERN = '^[a-zA-Z][a-zA-Z0-9_-]*\\.[a-zA-Z][a-zA-Z0-9_.-]*$';
export const PLUGIN_VERSION_PATTERN = '^\\d+\\.\\d+\\.\\d+(?:-[0-9A-Za-z.-]+)?$';
export const PLUGIN_RUNTIME_NAME_PATTERN = '^[A-Za-z0-9_.:-]{1,256}$';

export const PLUGIN_PACKAGE_LIMITS = Object.freeze({
  args: 32,
  methods: 200,
  toolDescription: 1000,
  runtimeName: 256,
  inputSchemaBytes: 65_536,
  timeoutMinimumMs: 5000,
  timeoutMaximumMs: 300_000,
});

/** "mcp" and "cli" packages are programs with tools; the others are pages that a card shows. */
export type PluginKind = 'ui' | 'mcp' | 'cli';
export type LocalizedText = Readonly<Partial<Record<'zh-CN' | 'en-US', string>>>;

export interface PluginAgentTool {
  readonly name: string;
  readonly description: string;
  readonly mutates: boolean;
  readonly requiresApproval: boolean;
  /** What the program itself calls it. */
  readonly runtimeName?: string;
  readonly inputSchema?: JsonObject;
  readonly timeoutMs?: number;
}

export interface PluginWorkflowTemplate {
  readonly path: string;
  readonly content: string;
}

/** Tells nothing of where the package lies. */
export interface PublicPluginPackage {
  readonly id: string;
  readonly kind: PluginKind;
  readonly name: LocalizedText;
  readonly description: LocalizedText;
  readonly version: string;
  readonly source: 'bundled' | 'user';
  /** Another one for another program, also under the same name. */
  readonly program?: string;
  /** A program that nobody has installed here: its user is asked before each of its tools. */
  readonly isForeign?: true;
  readonly command: string;
  readonly args: readonly string[];
  readonly screenshots: readonly string[];
  readonly workflows: readonly string[];
  readonly agentTools: readonly PluginAgentTool[];
  readonly entryPath: '';
  readonly displayMode?: 'launcher';
  readonly width: number;
  readonly height: number;
  readonly updatedAt: number;
  readonly staticEntryUrl?: string;
}

export type ListedPluginPackage = PublicPluginPackage & {
  readonly workflowTemplates: readonly PluginWorkflowTemplate[];
};

const ID = new RegExp(PLUGIN_PACKAGE_ID_PATTERN);

export function pluginPackageId(value: unknown): string {
  const id = String(value ?? '');
  if (!ID.test(id)) throw new Error('plugin_id_invalid');
  return id;
}

export const pluginPackageArguments = (value: unknown): string[] =>
  listOf(value)
    .filter(isNonBlank)
    .map((argument) => argument.trim())
    .slice(0, PLUGIN_PACKAGE_LIMITS.args);

/** In the language of the application, which is Chinese first. */
export const localizedName = (name: LocalizedText, otherwise: string): string =>
  name['zh-CN'] ?? name['en-US'] ?? otherwise;
