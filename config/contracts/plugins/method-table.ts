// What an agent may ask of an open editor: the methods of its plug-in, each with the parameters that it takes.
import { agentTool, type ToolName } from '../agents/agent-tools.ts';
import type { JsonObject } from '../json-values.ts';

export interface PluginMethod {
  readonly name: ToolName;
  readonly description: string;
  readonly mutates: boolean;
  readonly inputSchema: JsonObject;
}

export const pluginMethod = (name: ToolName, description: string, inputSchema: JsonObject): PluginMethod =>
  Object.freeze({ name, description, mutates: agentTool(name)?.proof !== undefined, inputSchema });

/** Names the card whose editor has to answer: there may be several on a canvas. */
export const surfaceNodeId = {
  type: 'string',
  minLength: 1,
  description: 'The canvas node whose open editor must answer. Needed only where several are open.',
};

export const text = (most?: number, least?: number): JsonObject => ({
  type: 'string',
  ...(least !== undefined && { minLength: least }),
  ...(most !== undefined && { maxLength: most }),
});
export const choice = (...values: readonly unknown[]): JsonObject => ({ enum: values });
export const whole = (minimum: number, maximum: number): JsonObject => ({
  type: 'integer',
  minimum,
  maximum,
});
export const listed = (items: JsonObject, minItems: number, maxItems: number): JsonObject => ({
  type: 'array',
  items,
  minItems,
  maxItems,
});
export const described = (schema: JsonObject, description: string): JsonObject => ({
  ...schema,
  description,
});
export const flag: JsonObject = { type: 'boolean' };

export const closed = (properties: JsonObject, ...required: readonly string[]): JsonObject => ({
  type: 'object',
  properties,
  ...(required.length > 0 && { required }),
  additionalProperties: false,
});
