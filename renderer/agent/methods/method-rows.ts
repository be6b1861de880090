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
import { closed, holds, type Members, type RecordOf, type Schema } from '../../../config/contracts/schema.ts';
import {
  type AgentMethod,
  invalidParam,
  type MethodCall,
  type MethodPreview,
  type MethodResult,
  type PaidOrder,
  withOwnParamsOnly,
} from './agent-method.ts';
import { withHostReceipt } from './host-receipt.ts';

interface Row {
  readonly method: ToolName;
  readonly description: string;
}

type OwnMethod<Params> = Row &
  Pick<AgentMethod, 'isAlwaysAsked' | 'isAskedHere' | 'nodeOf' | 'answered'> & {
    /** Absent where there are none. */
    readonly parameters?: Schema<Params>;
    preview?(params: Params, call: MethodCall): Promise<MethodPreview>;
    orderOf?(params: Params, call: MethodCall): Promise<PaidOrder | undefined>;
    execute(params: Params, call: MethodCall): Promise<MethodResult>;
  };

/** A model is told of the parameters what the method gets: checked, and of the types that were said. */
export function ownMethod<Params = JsonObject>({
  method,
  description,
  parameters = closed({}) as Schema<never>,
  preview,
  orderOf,
  execute,
  ...does
}: OwnMethod<Params>): AgentMethod {
  const { pluginId, proof } = agentTool(method)!;
  const { json: inputSchema = {} } = parameters;
  const taken = (params: JsonObject): Params => {
    const given = withoutAbsent(params);
    try {
      validateArguments(inputSchema, given, '');
    } catch (error) {
      throw invalidParam(messageOf(error).replace(/^\./, ''));
    }
    // Some rules can't be said to a model.
    if (!holds(parameters, given)) throw invalidParam(parameters.fault?.(given) ?? method);
    return given;
  };
  return withOwnParamsOnly({
    ...does,
    pluginId,
    mutates: proof !== undefined,
    declaration: { method, description, inputSchema },
    ...(preview && { preview: async (params, call) => preview(taken(params), call) }),
    ...(orderOf && { orderOf: async (params, call) => orderOf(taken(params), call) }),
    async execute(params, call) {
      const result = await execute(taken(params), call);
      return { ...result, ...withHostReceipt(method, pluginId, call, result.data) };
    },
  });
}

interface Simple<Name extends ToolName, Taken extends Members> extends Row {
  readonly method: Name;
  /** Each by its name. Whatever else a call brings is refused. */
  readonly parameters?: Taken;
}

export const reading = <const Taken extends Members = Record<never, never>>({
  parameters,
  read,
  ...row
}: Simple<ReadingToolName, Taken> & {
  read(params: RecordOf<Taken>, call: MethodCall): Promise<unknown> | unknown;
}): AgentMethod =>
  ownMethod<RecordOf<Taken>>({
    ...row,
    ...(parameters && { parameters: closed(parameters) }),
    execute: async (params, call) => ({ data: await read(params, call) }),
  });

/** Checked twice: before the user is asked, and before it is done. */
export const changing = <const Taken extends Members = Record<never, never>, Checked = RecordOf<Taken>>({
  parameters,
  check = (params) => params as Checked,
  change,
  shown,
  ...row
}: Simple<ChangingToolName, Taken> &
  Pick<AgentMethod, 'isAskedHere'> & {
    /** Of what the types of the parameters can't say. */
    check?(params: RecordOf<Taken>): Checked;
    change(checked: Checked, call: MethodCall): Promise<unknown>;
    /** What the user gets to see, where he is asked. */
    shown?(checked: Checked, call: MethodCall): Promise<Partial<MethodPreview>> | Partial<MethodPreview>;
  }): AgentMethod =>
  ownMethod<RecordOf<Taken>>({
    ...row,
    ...(parameters && { parameters: closed(parameters) }),
    async preview(params, call) {
      const checked = check(params);
      return { data: { status: 'validation_only' }, ...(await shown?.(checked, call)) };
    },
    execute: async (params, call) => ({ data: await change(check(params), call) }),
  });
