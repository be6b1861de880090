// Tools of Fabrio's own. Whose they are, whether they change anything and how that is proved stands in their rows
// (`config/contracts/agents/agent-tools.ts`); what they take and do stands here, in their groups.
import {
  agentTool,
  type ChangingToolName,
  type ReadingToolName,
  type ToolName,
} from '../../../config/contracts/agents/agent-tools.ts';
import { validateArguments } from '../../../config/contracts/agents/tool-arguments.ts';
import { messageOf } from '../../../config/contracts/failure.ts';
import { type JsonObject, withoutAbsent } from '../../../config/contracts/json-values.ts';
import { closed, type Members, type RecordOf } from '../../../config/contracts/schema.ts';
import {
  type AgentMethod,
  invalidParam,
  type MethodCall,
  type MethodPreview,
  withOwnParamsOnly,
} from './agent-method.ts';
import { withHostReceipt } from './host-receipt.ts';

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

interface Row<Name extends ToolName, Taken extends Members> {
  readonly method: Name;
  readonly description: string;
  /** Each by its name. Whatever else a call brings is refused. */
  readonly parameters?: Taken;
}

/** As a model is told what a call takes, and as the method gets it: checked, and of the types that were said. */
function declared<Taken extends Members>({ method, description, parameters }: Row<ToolName, Taken>) {
  const { json: inputSchema = {} } = closed(parameters ?? {});
  return {
    own: { method, description, inputSchema },
    taken(params: JsonObject): RecordOf<Taken> {
      const given = withoutAbsent(params);
      try {
        validateArguments(inputSchema, given, '');
      } catch (error) {
        throw invalidParam(messageOf(error).replace(/^\./, ''));
      }
      return given as RecordOf<Taken>;
    },
  };
}

export function reading<const Taken extends Members = Record<never, never>>(
  row: Row<ReadingToolName, Taken> & {
    read(params: RecordOf<Taken>, call: MethodCall): Promise<unknown> | unknown;
  },
): AgentMethod {
  const { own, taken } = declared(row);
  return ownMethod({
    ...own,
    execute: async (params, call) => ({ data: await row.read(taken(params), call) }),
  });
}

/** Checked twice: before the user is asked, and before it is done. */
export function changing<Checked, const Taken extends Members = Record<never, never>>(
  row: Row<ChangingToolName, Taken> & {
    check(params: RecordOf<Taken>): Checked;
    change(checked: Checked, call: MethodCall): Promise<unknown>;
    /** What the user gets to see, where he is asked. */
    shown?(checked: Checked, call: MethodCall): Promise<Partial<MethodPreview>> | Partial<MethodPreview>;
  },
): AgentMethod {
  const { own, taken } = declared(row);
  return ownMethod({
    ...own,
    async preview(params, call) {
      const checked = row.check(taken(params));
      return { data: { status: 'validation_only' }, ...(await row.shown?.(checked, call)) };
    },
    execute: async (params, call) => ({ data: await row.change(row.check(taken(params)), call) }),
  });
}
