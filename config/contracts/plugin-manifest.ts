// A plug-in as the page lists it: what it is called, and what agents may do with it.
import type { JsonObject } from './json-values.ts';

export interface PluginMethodSummary {
  readonly name: string;
  readonly description: string;
  readonly mutates: boolean;
  readonly requiresApproval: boolean;
  readonly inputSchema?: JsonObject;
  readonly timeoutMs?: number;
}

export interface PluginManifestRecord {
  /** Begins with "plugin:", but for the core canvas. */
  readonly id: string;
  readonly name: string;
  readonly source: 'quillion-native';
  readonly agent: {
    /** It opens an editor over the canvas. */
    readonly editorSurface: boolean;
    readonly instructions: readonly string[];
    readonly skill?: { readonly entry: string; readonly load: 'on-demand'; readonly content?: string };
    readonly methods: readonly PluginMethodSummary[];
  };
  readonly nodeTypes: readonly string[];
}
