// How films are built: their shots and times, and some frames to see. The agent asks for it, and films that go along as examples of
// a style are looked at before the work begins. One that can't be read is told as a gap, and keeps nobody from working.
import type { ComposerReference } from '../../../../config/contracts/agents/composer-references.ts';
import { validateAgentMediaContentItems } from '../../../../config/contracts/agents/media-content.ts';
import type { ProviderToolResult } from '../../../../config/contracts/agents/run-request.ts';
import { failure, failureOf, messageOf, thrown } from '../../../../config/contracts/failure.ts';
import {
  isDigest,
  isNonEmptyText,
  type JsonObject,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import { MEDIA_INSPECTION } from '../../../../config/contracts/media/media-inspection.ts';
import { identifyVexloVideoLink } from '../../../../config/contracts/media/vexlo-video-input.ts';
import type {
  VexloVideoAnalysisReport,
  VexloVideoAnalysisRequest,
} from '../../../../config/contracts/media/video-analysis.ts';
import { randomUUID } from '../../../../config/contracts/values/random-uuid.ts';
import type { LocalBackend } from '../../../backend/local-backend.ts';
import { rememberMediaInspection } from '../../answers/inspection-memory.ts';
import { forbidsToolUse } from '../../intent/tool-refusals.ts';
import { languageOf } from '../../intent/words.ts';
import type { ShownTurn } from '../../turns/shown-turn.ts';

/** A film of the project, or a link to one. */
export type StyleExample = { readonly label: string } & (
  | { readonly assetId: string }
  | { readonly url: string }
);

export interface StyleExamplesHost {
  readonly projectId: string;
  readonly backend: VideoReader;
  readonly signal: AbortSignal;
  readonly shown: Pick<ShownTurn, 'change'>;
}

export interface PreparedStyles {
  /** Beside the request; nothing where there is nothing to say. */
  readonly context: string;
  /** What there is to see of them. */
  readonly media: readonly ProviderToolResult[];
}

type VideoReader = Pick<LocalBackend, 'mediaAnalyzeVideo'>;

const NOTHING: PreparedStyles = { context: '', media: [] };
const HEAD = '[Fabrio当前风格范例的 vexlo-video 分析证据]';
const ADVICE =
  '制作前结合选定配方和范例的时间点核对镜头、构图、材质、运动和转场，将对应技法分别落实到当前项目。可以自主选择实现、参数和复核时间点。若示例读取失败，明确报告缺口，并在取得真实示例后再确认风格匹配。只有实帧可用且能查看时才描述实际像素。';
const FRAMES =
  'The attached frames correspond to the listed times in order. Describe what they show and identify uncertainty between frames.';
const GAPS: Readonly<Record<string, string>> = {
  VEXLO_VIDEO_RUNTIME_UNAVAILABLE: '本机 vexlo-video 运行环境不可用。',
  VEXLO_VIDEO_PLATFORM_UNAVAILABLE: '平台暂时无法提供可公开下载的视频。可上传原视频后分析。',
  VEXLO_VIDEO_ASSET_UNAVAILABLE: '当前项目中的视频文件不可用。',
  VEXLO_VIDEO_ASSET_CHANGED: '视频文件已变动，请重新选择视频。',
  VEXLO_VIDEO_TIMEOUT: 'vexlo-video 分析超时。',
  BROWSER_IMPORT_MEDIA_TOO_LARGE: '链接视频超过下载容量限制，可改为上传文件。',
};
const OTHER_GAP = '未能取得或分析这条视频。可检查链接或上传原文件。';
/** This platform shows its films to browsers only. */
const DOUYIN_GAP =
  '抖音未向当前请求提供视频。可在浏览器打开并播放原视频，用 Fabrio扩展添加到当前项目，再用同一链接分析。';
const CODE = /\b(?:VEXLO_VIDEO|BROWSER_IMPORT)_[A-Z_]+/;
const LINK = /https?:\/\/\S+/gi;
/** As a recipe names the film that shows it. */
const SAMPLE = /风格示例视频：(https?:\/\/[^\s。]+)/g;

async function analyzed(
  backend: VideoReader,
  request: VexloVideoAnalysisRequest,
): Promise<VexloVideoAnalysisReport> {
  const answer = await backend.mediaAnalyzeVideo(request);
  const { ok, engine, error }: JsonObject = objectOf(answer);
  if (ok !== true || engine !== 'vexlo-video') {
    throw isNonEmptyText(error) ? thrown(answer) : failure('VEXLO_VIDEO_ANALYSIS_FAILED');
  }
  return answer;
}

/** Its frames stay with the page, and go to the model with the result. */
export async function analyzeAgentVideo(
  projectId: string,
  { assetId: named, url: given, lang }: JsonObject,
  backend: VideoReader,
): Promise<JsonObject> {
  const assetId = textOf(named).trim();
  const url = identifyVexloVideoLink(given)?.url;
  const isUnknown = given !== undefined && url === undefined;
  if (!projectId || isUnknown || (assetId === '') === (url === undefined)) {
    throw failure('VEXLO_VIDEO_SOURCE_INVALID');
  }
  const source = url === undefined ? { assetId } : { url };
  const language = lang === 'en' ? 'en' : 'zh';
  const report = await analyzed(backend, { projectId, ...source, lang: language, includeFrames: true });
  const inspection = { schema: MEDIA_INSPECTION, inspectionId: randomUUID() };
  return rememberMediaInspection({ ...report, ...inspection, ...source });
}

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

/** Where the film of a style couldn't go along, its recipe says where it is. */
export function linkedStyleExamples(request: string): StyleExample[] {
  if (forbidsToolUse(request)) return [];
  const found = [...request.matchAll(SAMPLE)].flatMap(([, href]) => identifyVexloVideoLink(href)?.url ?? []);
  return [...new Set(found)].map((url) => ({ url, label: url }));
}

function gapOf(error: unknown, example: StyleExample): string {
  const [code = ''] = CODE.exec(`${messageOf(error)} ${failureOf(error).code}`) ?? [];
  const link = 'url' in example ? identifyVexloVideoLink(example.url) : undefined;
  const isDouyin = link?.kind === 'platform' && link.platform === 'douyin';
  if (isDouyin && code === 'VEXLO_VIDEO_PLATFORM_UNAVAILABLE') return DOUYIN_GAP;
  return (Object.hasOwn(GAPS, code) && GAPS[code]) || OTHER_GAP;
}

/** Nothing for a film whose frames could not be taken. */
function framesOf(
  source: { assetId: string } | { url: string },
  { frames, contentItems, sourceSha256 }: VexloVideoAnalysisReport,
): ProviderToolResult | undefined {
  if (!Array.isArray(frames) || !isDigest(sourceSha256)) return undefined;
  const items = validateAgentMediaContentItems(contentItems);
  if (items.length !== frames.length || items.length === 0) return undefined;
  const told = {
    method: 'media.analyze_video',
    source: { ...source, sha256: sourceSha256 },
    frames,
    instruction: FRAMES,
  };
  return {
    callId: `public-video:${randomUUID()}`,
    compatibilityContext: true,
    content: JSON.stringify(told),
    contentItems: items.map((item) => ({ ...item })),
  };
}

/** One after the other. Once the request is stopped there is nothing to say. */
export async function prepareAgentVexloVideoInput(
  examples: readonly StyleExample[],
  request: string,
  { projectId, backend, signal, shown }: StyleExamplesHost,
): Promise<PreparedStyles> {
  if (examples.length === 0) return NOTHING;
  shown.change({ data: { notice: '正在分析风格范例…' } });
  const isEnglish = languageOf(request) === 'en' && /[a-z]{2}/i.test(request.replaceAll(LINK, ''));
  const lang = isEnglish ? 'en' : 'zh';
  const evidence: object[] = [];
  const media: ProviderToolResult[] = [];
  for (const example of examples) {
    if (signal.aborted) return NOTHING;
    const { label, ...source } = example;
    // What there is to see of the project's own films goes along by itself.
    const shows = 'url' in source && media.length === 0;
    try {
      const asked = { projectId, ...source, lang, ...(shows && { includeFrames: true }) };
      const report = await analyzed(backend, asked);
      const seen = shows && framesOf(source, report);
      if (seen) media.push(seen);
      const { contentItems: _, frames: _frames, sourceSha256: _digest, ...told } = report;
      evidence.push({ label, ...('url' in source && { url: source.url }), ...told });
    } catch (error) {
      evidence.push({ label, ok: false, message: gapOf(error, example) });
    }
  }
  shown.change({ data: undefined });
  return signal.aborted ? NOTHING : { context: [HEAD, ADVICE, JSON.stringify(evidence)].join('\n'), media };
}
