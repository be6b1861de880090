// The first call of a request that needs no other: the workspace makes it by itself, with everything that is asked and checked for a
// call of the model.
import { textOf } from '../../../config/contracts/json-values.ts';
import type { ToolReceipt } from '../actions/tool-receipt.ts';
import { directMediaCall } from '../intent/direct-media.ts';
import type { NormalizedToolCall } from '../turns/tool-loop.ts';
import type { ControllerHost } from './provider-turns.ts';
import type { RunLog } from './run-log.ts';

type Host = Pick<ControllerHost, 'log' | 'mediaPrompts' | 'standsAlone'>;

/** Nothing beside the user's words but which model he uses for such media. */
const ROUTE_NOTE = /^(?:\[生成模型路由\]\n[^\n]*\n(?:image|video|audio)：[^\n]*)?$/;

/** As whoever works says that he is done. */
export const CLAIM = '{"kind":"ready_for_verification"}';

/** Nothing where somebody has to think about it first. */
export async function directCall({
  log,
  mediaPrompts,
  standsAlone,
}: Host): Promise<NormalizedToolCall | undefined> {
  const { userText, executionContext = '', route, goalLoop, requestId, stage } = log.run();
  const isPlain =
    route?.routeOwner === 'direct' &&
    stage === 'executor' &&
    !goalLoop &&
    ROUTE_NOTE.test(executionContext.trim());
  const artifact = textOf(route?.artifact);
  const call = isPlain ? directMediaCall(artifact, userText) : undefined;
  if (!call) return undefined;
  const { method, params } = call;
  if (method === 'video.generate') {
    // Its graph is looked at as a whole before it runs: nobody has to read its prompt before.
    const context = await mediaPrompts?.context(params, method).catch(() => undefined);
    if (!context?.nimbra || !context.validatesCompiledProduct) return undefined;
    const detail = { source: 'explicit-saved-node-request', parameters: params };
    await log.event('generation.configuration.confirmed', detail, {
      route: { ...route, generationConfigurationConfirmed: true },
    });
  } else if (!standsAlone) return undefined;
  const callId = `${requestId}:owned-${method.replace('.', '-')}`;
  return { callId, method, params, argsDelta: '', validation: { ok: true } };
}

/** Made is not accepted yet: that is for whoever checks. */
export const noteMade = (log: RunLog, { method, callId, params }: NormalizedToolCall) =>
  log.event(`owned-${method.split('.')[0]}.verification.requested`, {
    wholeRequestAccepted: false,
    generatedCallId: callId,
    text: `The workspace made it at once with ${method}, and nothing else was done. ${textOf(params?.prompt)}`.trim(),
  });

/** The model takes over where the workspace couldn't do it alone. */
export const refusedStart = ({ method, error }: ToolReceipt): string =>
  `The workspace has tried ${method} with the user's own words, and it did not succeed: ${error?.message ?? error?.code ?? 'no reason was given'}. Read the current target and its settings, correct what was refused, and go on with the request.`;
