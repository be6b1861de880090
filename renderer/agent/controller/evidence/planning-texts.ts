// Requests whose result is a text: what the workspace adds to them, and the text itself, which whoever checks it may answer in short.
import type { AgentControllerRun } from '../../../../config/contracts/agents/controller-runs.ts';
import { committedTextDelivery } from '../../../../config/contracts/agents/text-delivery.ts';
import { parseWholeJsonObject } from '../../../../config/contracts/agents/whole-json.ts';
import { isNonBlank, textOf } from '../../../../config/contracts/json-values.ts';

const WITHOUT_MEDIA: readonly unknown[] = ['text.planning', 'general'];
const PLANNING: readonly unknown[] = ['text.planning', 'short-video-plan'];
const FENCED = /^[ \t]*(`{3,}(?!`)|~{3,}(?!~))[^\n]*\n[\s\S]*?(?:^[ \t]*\1[`~]*[ \t]*$|$(?![\s\S]))/gm;
const KIND = /(?:图像|视频|音频|3D)/.source;
/** They name the medium that a request is for, and forbid to ask about it. */
const MEDIA_NOTES = [
  new RegExp(
    `\\n?^\\[生成模型路由\\]\\n(?:当前请求已明确为${KIND}操作，|当前工程尚未选择媒体路由；)[^\\n]*$`,
    'gm',
  ),
  new RegExp(
    `\\n?^\\[已确认生成模型路由\\]\\n(?:${KIND}：[^\\n]*\\n)+当前请求的媒体类型已经由用户原话确定；不得再次询问图像、视频或音频类别。$`,
    'gm',
  ),
];

type Told = Pick<AgentControllerRun, 'route' | 'executionContext'>;

/** Nothing where nothing is left. */
export function planningExecutionContext({ route, executionContext }: Told): string | undefined {
  if (!executionContext || !WITHOUT_MEDIA.includes(route?.artifact)) return executionContext;
  const plain = (text: string) => MEDIA_NOTES.reduce((kept, note) => kept.replaceAll(note, ''), text);
  let end = 0;
  let kept = '';
  for (const fence of executionContext.matchAll(FENCED)) {
    kept += plain(executionContext.slice(end, fence.index)) + fence[0];
    end = fence.index + fence[0].length;
  }
  kept += plain(executionContext.slice(end));
  return isNonBlank(kept) ? kept : undefined;
}

/** The text that was asked for, as it was said. */
export function saidDeliverable({ route, events }: Pick<AgentControllerRun, 'route' | 'events'>): string {
  if (!PLANNING.includes(route?.artifact)) return '';
  const turn = events.findLast(
    ({ type, stage }) => type === 'provider.turn.completed' && stage === 'executor',
  );
  const said = textOf(turn?.detail?.text);
  const claim = parseWholeJsonObject(said);
  return textOf(claim ? claim.kind === 'ready_for_verification' && claim.summary : said).trim();
}

/** As it stands on the canvas, else as it was said. */
export function planningDeliverableText(
  run: AgentControllerRun,
  isMutation: (method: string) => boolean,
): string | undefined {
  if (!PLANNING.includes(run.route?.artifact)) return undefined;
  return committedTextDelivery(run, undefined, isMutation)?.text || saidDeliverable(run) || undefined;
}

/** What the user reads in the end: the whole text, where it stands nowhere else. */
export function answerWithText(
  run: AgentControllerRun,
  verdict: string,
  isMutation: (method: string) => boolean,
): string {
  const isElsewhere = run.toolResults?.some(
    ({ method, status }) => status === 'succeeded' && isMutation(method),
  );
  const text = isElsewhere ? undefined : planningDeliverableText(run, isMutation);
  return text && text.length > verdict.length ? text : verdict;
}
