// Tools of Fabrio's own. Whose they are, whether they change anything and how that is proved stands in their rows
// (`config/contracts/agents/agent-tools.ts`); what they take and do stands here, in their groups.
import {
  agentTool,
  type ChangingToolName,
  type ReadingToolName,
  type ToolName,
} from '../../../config/contracts/agents/agent-tools.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { type AgentMethod, type MethodCall, type MethodPreview, withOwnParamsOnly } from './agent-method.ts';
import { withHostReceipt } from './host-receipt.ts';
import { closed, type Schema } from './parameter-schemas.ts';

export interface OwnMethod extends Omit<AgentMethod, 'declaration' | 'mutates' | 'pluginId'> {
  readonly method: ToolName;
  readonly description: string;
  readonly inputSchema: JsonObject;
}

export function ownMethod({ method, description, inputSchema, ...does }: OwnMethod): AgentMethod {
  const { pluginId, proof } = agentTool(method)!;
  return withOwnParamsOnly({
    ...does,
    pluginId,
    mutates: proof !== undefined,
    declaration: { method, description, inputSchema },
    async execute(params, call) {
      const result = await does.execute(params, call);
      return { ...result, ...withHostReceipt(method, pluginId, call, result.data) };
    },
  });
}

interface Row<Name extends ToolName> {
  readonly method: Name;
  readonly description: string;
  readonly properties?: Schema;
  readonly required?: readonly string[];
}

const declared = ({ method, description, properties = {}, required }: Row<ToolName>) => ({
  method,
  description,
  inputSchema: closed(properties, required),
});

export const reading = (
  row: Row<ReadingToolName> & { read(params: JsonObject, call: MethodCall): Promise<unknown> | unknown },
): AgentMethod =>
  ownMethod({
    ...declared(row),
    execute: async (params, call) => ({ data: await row.read(params, call) }),
  });

/** Checked twice: before the user is asked, and before it is done. */
export const changing = <Checked>(
  row: Row<ChangingToolName> & {
    check(params: JsonObject): Checked;
    change(checked: Checked, call: MethodCall): Promise<unknown>;
    /** What the user gets to see, where he is asked. */
    shown?(checked: Checked, call: MethodCall): Promise<Partial<MethodPreview>> | Partial<MethodPreview>;
  },
): AgentMethod =>
  ownMethod({
    ...declared(row),
    async preview(params, call) {
      const checked = row.check(params);
      return { data: { status: 'validation_only' }, ...(await row.shown?.(checked, call)) };
    },
    execute: async (params, call) => ({ data: await row.change(row.check(params), call) }),
  });
