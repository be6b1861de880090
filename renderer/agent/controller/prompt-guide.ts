// Whoever has a film made with the maker's video model has read before how its prompts are written. Until then nothing is ordered.
import { effectiveControllerUserText } from '../../../config/contracts/agents/steering.ts';
import { messageOf } from '../../../config/contracts/failure.ts';
import {
  isNonBlank,
  isNonEmptyText,
  type JsonObject,
  listOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { nimbraPromptFault } from '../../../config/contracts/nimbra/prompt-format.ts';
import { prepareNimbraPrompt } from '../../media-generation/nimbra/prompt-preparation.ts';
import type { ReceiptError } from '../actions/tool-receipt.ts';
import { requestedPrompt } from '../intent/generation-wishes.ts';
import type { NimbraPromptContext } from '../prompts/nimbra-context.ts';
import { type GuideEntry, verifyOfficialGuideIntegrity } from '../prompts/official-guide.ts';
import type { LoadedSkill } from './on-demand-context.ts';
import type { FindSource } from './readbacks.ts';
import type { RunLog } from './run-log.ts';
import { faultOf } from './tool-results.ts';

/** What the workspace knows of the model that a call is for. */
export interface MediaPrompts {
  context(params: JsonObject, method: string): Promise<NimbraPromptContext>;
  /** Fails when it is missing, switched off or changed. */
  guide(): Promise<readonly GuideEntry[]>;
}

export interface NimbraPromptPorts {
  readonly log: RunLog;
  readonly signal: AbortSignal;
  /** Absent for work that makes no media. */
  readonly mediaPrompts?: MediaPrompts;
  readonly sourceNode?: FindSource;
}

interface PromptedCall {
  readonly method: string;
  readonly params: JsonObject | null;
}

const FILM = 'video.generate';
const PROMPTED: readonly string[] = [FILM, 'workflow.queue'];
const OTHER_MEDIA = /^(?:image|audio|3d)(?:\.|$)|^media\.inspection$/;
const NEEDS: readonly unknown[] = ['media', 'comfyui'];

const UNREADABLE = '请恢复实际工作流的只读图信息后继续，本次尚未提交生成。';
const RELOAD: ReceiptError = {
  code: 'NIMBRA_OFFICIAL_PROMPT_RELOAD_REQUIRED',
  message:
    '当前目标已切换到 Nimbra。请先消费下一轮 executor 中已加载的官方 base/ref 指南，按实际模式重新编译提示词后提交；本次尚未生成。',
};
const MISSING: ReceiptError = {
  code: 'NIMBRA_OFFICIAL_GUIDE_UNAVAILABLE',
  message: 'Nimbra 官方提示词指南缺失、已禁用或版本校验失败。请恢复产品内指南后继续；本次尚未提交生成。',
};

export type NimbraPromptHost = ReturnType<typeof createNimbraPromptHost>;

export function createNimbraPromptHost({ log, signal, mediaPrompts, sourceNode }: NimbraPromptPorts) {
  /** The call that was held back for the guide. */
  let target: PromptedCall | undefined;
  let entries: readonly GuideEntry[] = [];
  let wasRead = false;

  function forget(): void {
    entries = [];
    wasRead = false;
  }
  const text = () =>
    entries.map(({ entry, content }) => `On-demand skill ${entry}:\n${content}`).join('\n\n');

  /** Where the call names no card, the user may have. */
  async function contextOf({ method, params }: PromptedCall): Promise<NimbraPromptContext> {
    const isNamed = method !== FILM || isNonEmptyText(params?.sourceNodeId);
    const sourceNodeId = isNamed ? undefined : await sourceNode?.(method).catch(() => undefined);
    return mediaPrompts!.context({ ...params, ...(sourceNodeId && { sourceNodeId }) }, method);
  }

  async function load({ route, mode }: NimbraPromptContext): Promise<void> {
    if (await verifyOfficialGuideIntegrity(entries)) return;
    forget();
    entries = await mediaPrompts!.guide();
    const files = entries.map(({ entry, sha256 }) => ({ entry, sha256 }));
    await log.event('nimbra.official-prompt.loaded', { route, mode, files });
  }

  /** Some ways of making films look at the prompt themselves, once they know what it is written into. */
  async function writtenPrompt(
    params: JsonObject,
    { route, mode = 'base', prompt: ofCard, references, validatesCompiledProduct }: NimbraPromptContext,
  ): Promise<JsonObject> {
    if (validatesCompiledProduct || route?.providerId === 'comfyui') return params;
    const run = log.run();
    const said =
      textOf(params.prompt) || ofCard || requestedPrompt('video', effectiveControllerUserText(run)) || '';
    if (nimbraPromptFault(said, mode) === undefined) return params;
    const { projectId } = run;
    const prompt = await prepareNimbraPrompt(said, mode, { projectId, signal, context: { references } });
    return { ...params, prompt };
  }

  return Object.freeze({
    /** What whoever works gets to read in the turn that begins. */
    async reading(): Promise<readonly LoadedSkill[]> {
      const { stage, route } = log.run();
      if (!mediaPrompts || stage !== 'executor') return [];
      if (!target && OTHER_MEDIA.test(textOf(route?.artifact))) forget();
      else if (target || listOf(route?.requiredCapabilities).some((each) => NEEDS.includes(each))) {
        // Whatever goes wrong here is told once something is to be made.
        const context = await contextOf(target ?? { method: FILM, params: {} }).catch(() => undefined);
        if (context?.nimbra) await load(context).catch(forget);
        else forget();
      }
      wasRead = entries.length > 0;
      return entries.map(({ entry, content }) => ({ id: entry, content }));
    },

    /** With which parameters the call may be made, or why it may not. With `isLive` its answer is read in the same turn. */
    async checked(
      call: PromptedCall,
      isLive: boolean,
    ): Promise<{ readonly params: JsonObject | null } | { readonly refused: ReceiptError }> {
      const { method, params } = call;
      if (!mediaPrompts || !params || !PROMPTED.includes(method)) return { params };
      let context: NimbraPromptContext;
      try {
        context = await contextOf(call);
      } catch (error) {
        const message = messageOf(error) || UNREADABLE;
        return { refused: { code: 'NIMBRA_WORKFLOW_CONTEXT_UNAVAILABLE', message } };
      }
      const isAsSaved = method === FILM && isNonBlank(params.sourceNodeId) && params.prompt === undefined;
      const isKnown = wasRead && (await verifyOfficialGuideIntegrity(entries));
      if (context.nimbra && !isAsSaved && !isKnown) {
        target = call;
        try {
          await load(context);
        } catch {
          return { refused: MISSING };
        }
        wasRead = isLive;
        return { refused: isLive ? { ...RELOAD, message: `${RELOAD.message}\n\n${text()}` } : RELOAD };
      }
      target = undefined;
      if (!context.nimbra || method !== FILM) return { params };
      return writtenPrompt(params, context).then((written) => ({ params: written }), refusedBy);
    },
  });
}

const refusedBy = (error: unknown) => ({ refused: faultOf(error) });
