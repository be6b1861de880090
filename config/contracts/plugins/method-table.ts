// What an agent may ask of an open editor: the methods of its plug-in, each with the parameters that it takes.
import { agentTool, type ToolName } from '../agents/agent-tools.ts';
import type { JsonObject } from '../json-values.ts';
import { described, filledText, optional, type Schema } from '../schema.ts';

export interface PluginMethod {
  readonly name: ToolName;
  readonly description: string;
  readonly mutates: boolean;
  readonly parameters: Schema<JsonObject>;
  /** The same as it is told to others. */
  readonly inputSchema: JsonObject;
}

export const pluginMethod = (
  name: ToolName,
  description: string,
  parameters: Schema<JsonObject>,
): PluginMethod =>
  Object.freeze({
    name,
    description,
    mutates: agentTool(name)?.proof !== undefined,
    parameters,
    inputSchema: parameters.json ?? {},
  });

/** Names the card whose editor has to answer: there may be several on a canvas. */
export const surfaceNodeId = described(
  optional(filledText),
  'The card of the editor that is meant. Needed only where the canvas has several.',
);
