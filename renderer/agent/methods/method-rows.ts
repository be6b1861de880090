// Tools that read or change something outside the project, each as one row of its group.
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { type AgentMethod, type MethodCall, type MethodPreview, withOwnParamsOnly } from './agent-method.ts';
import { withHostReceipt } from './host-receipt.ts';
import { closed, type Schema } from './parameter-schemas.ts';

const PLUGIN = 'core-canvas';

interface Row {
  readonly method: string;
  readonly description: string;
  readonly properties?: Schema;
  readonly required?: readonly string[];
}

const declared = ({ method, description, properties = {}, required }: Row) => ({
  pluginId: PLUGIN,
  declaration: { method, description, inputSchema: closed(properties, required) },
});

export const reading = (
  row: Row & { read(params: JsonObject, call: MethodCall): Promise<unknown> | unknown },
): AgentMethod =>
  withOwnParamsOnly({
    ...declared(row),
    mutates: false,
    execute: async (params, call) => ({ data: await row.read(params, call) }),
  });

/** Checked twice: before the user is asked, and before it is done. */
export const changing = <Checked>(
  row: Row & {
    check(params: JsonObject): Checked;
    change(checked: Checked, call: MethodCall): Promise<unknown>;
    /** What the user gets to see, where he is asked. */
    shown?(checked: Checked, call: MethodCall): Promise<Partial<MethodPreview>> | Partial<MethodPreview>;
  },
): AgentMethod =>
  withOwnParamsOnly({
    ...declared(row),
    mutates: true,
    async preview(params, call) {
      const checked = row.check(params);
      return { data: { status: 'validation_only' }, ...(await row.shown?.(checked, call)) };
    },
    execute: async (params, call) =>
      withHostReceipt(row.method, PLUGIN, call, await row.change(row.check(params), call)),
  });
