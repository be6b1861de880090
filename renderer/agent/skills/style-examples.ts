// Films that go along as examples of a style are taken apart before the work begins: their shots and times stand beside the request.
// One that can't be read is told as a gap, and keeps nobody from working.
import type { ComposerReference } from '../../../config/contracts/agents/composer-references.ts';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import { isNonEmptyText } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { forbidsToolUse } from '../intent/tool-refusals.ts';
import type { ShownTurn } from '../turns/shown-turn.ts';

export interface StyleExample {
  readonly label: string;
  readonly assetId: string;
}

export interface StyleExamplesHost {
  readonly projectId: string;
  readonly backend: Pick<LocalBackend, 'mediaAnalyzeVideo'> | undefined;
  readonly signal: AbortSignal;
  readonly shown: Pick<ShownTurn, 'change'>;
}

const HEAD = '[Fabrio当前风格范例的 vexlo-video 分析证据]';
const ADVICE =
  '制作前结合选定配方和范例的时间点核对镜头、构图、材质、运动和转场，将对应技法分别落实到当前项目。可以自主选择实现、参数和复核时间点。若示例读取失败，明确报告缺口，并在取得真实示例后再确认风格匹配。只有实帧可用且能查看时才描述实际像素。';
const GAPS: Readonly<Record<string, string>> = {
  VEXLO_VIDEO_RUNTIME_UNAVAILABLE: '本机 vexlo-video 运行环境不可用。',
  VEXLO_VIDEO_ASSET_UNAVAILABLE: '当前项目中的视频文件不可用。',
  VEXLO_VIDEO_ASSET_CHANGED: '视频文件已变动，请重新选择视频。',
  VEXLO_VIDEO_TIMEOUT: 'vexlo-video 分析超时。',
};
const OTHER_GAP = '未能取得或分析这条视频。可检查链接或上传原文件。';
const CHINESE = /[\u3400-\u9fff]/;
const LINK = /https?:\/\/\S+/gi;

/** Each film once, by its last name. */
export function vexloVideoTurnInputs(
  request: string,
  projectId: string,
  references: readonly ComposerReference[],
): StyleExample[] {
  if (forbidsToolUse(request)) return [];
  const labels = new Map<string, string>();
  for (const { projectId: own, purpose, assetId, label } of references) {
    if (own === projectId && purpose === 'motion-style-example' && isNonEmptyText(assetId))
      labels.set(assetId, label);
  }
  return [...labels].map(([assetId, label]) => ({ assetId, label }));
}

/** Nothing where there are none, or the request was stopped. What there is to see of them goes along by itself. */
export async function prepareAgentVexloVideoInput(
  examples: readonly StyleExample[],
  request: string,
  { projectId, backend, signal, shown }: StyleExamplesHost,
): Promise<string> {
  if (examples.length === 0) return '';
  shown.change({ data: { notice: '正在分析风格范例…' } });
  const isEnglish = !CHINESE.test(request) && /[a-z]{2}/i.test(request.replaceAll(LINK, ''));
  const lang = isEnglish ? 'en' : 'zh';
  const evidence: object[] = [];
  for (const { label, assetId } of examples) {
    if (signal.aborted) return '';
    try {
      if (!backend?.mediaAnalyzeVideo) throw failure('VEXLO_VIDEO_RUNTIME_UNAVAILABLE');
      const report = await backend.mediaAnalyzeVideo({ projectId, assetId, lang });
      const { contentItems: _, frames: _frames, sourceSha256: _digest, ...told } = report;
      evidence.push({ label, ...told });
    } catch (error) {
      evidence.push({ label, ok: false, message: GAPS[failureOf(error).code] ?? OTHER_GAP });
    }
  }
  shown.change({ data: undefined });
  return signal.aborted ? '' : [HEAD, ADVICE, JSON.stringify(evidence)].join('\n');
}
