// A plug-in as the page lists it: what it is called, and what agents may do with it.
import type { JsonObject } from './json-values.ts';

export interface PluginMethodSummary {
  readonly name: string;
  readonly description: string;
  readonly mutates: boolean;
  readonly requiresApproval: boolean;
  readonly inputSchema?: JsonObject;
  readonly timeoutMs?: number;
  /** Of a connector's tool: which one it is there. */
  readonly connector?: { readonly connectorId: string; readonly method: string };
}

export interface PluginManifestRecord {
  /** Begins with "plugin:", but for the core canvas. */
  readonly id: string;
  readonly name: string;
  readonly description?: string;
  readonly source: 'quillion-native';
  /** Whether it opens an editor over the canvas, which answers its methods. */
  readonly agent: { readonly editorSurface: boolean };
  readonly instructions: readonly string[];
  readonly methods: readonly PluginMethodSummary[];
  readonly skill?: { readonly entry: string; readonly load: 'on-demand'; readonly content?: string };
  readonly nodeTypes: readonly string[];
}
