// Tells an agent which model a request for media is meant for, so that it neither asks nor guesses.
import type { CloudMediaKind } from '../../config/contracts/cloud-media/provider-protocol.ts';
import type { MediaRoute, MediaRouteMap } from '../../config/contracts/models/media-routes.ts';

/** "preference": the model is only a default that the request may overrule. */
export type RouteNoteMode = 'confirmed' | 'preference';

export interface MediaRouteNotes {
  /** The request with the note below it. */
  appendMediaRouteNote(text: string, selectedMediaModels: unknown, mediaRoutes?: MediaRouteMap): string;
  /** The note alone; empty where there is nothing to say. */
  mediaRouteNoteForPrompt(
    text: string,
    selectedMediaModels: unknown,
    mediaRoutes?: MediaRouteMap,
    mode?: RouteNoteMode,
  ): string;
}

const LABELS: Readonly<Record<CloudMediaKind, string>> = {
  image: '图像',
  video: '视频',
  audio: '音频',
  '3d': '3D',
};

const PREFERENCE =
  '以下仅是已保存的默认模型设置，不代表本次请求要求生成，也不覆盖用户在本次原话或注释中明确指定的型号。先理解完整请求，再决定是否需要调用工具。';
const CONFIRMED = '当前请求的媒体类型已经由用户原话确定；不得再次询问图像、视频或音频类别。';

/** `requestedMediaKind` reads from a request which kind of media it wants. */
export function createMediaRouteNotes(
  requestedMediaKind: (text: string) => CloudMediaKind | undefined,
): MediaRouteNotes {
  function noteFor(text: string, mediaRoutes: MediaRouteMap = {}): string {
    const kind = requestedMediaKind(text);
    if (!kind) return '';
    const route = mediaRoutes[kind];
    if (!route) return `[生成模型路由]\n${withoutRoute(LABELS[kind])}`;
    const deployment = route.deploymentId ? `；deployment=${route.deploymentId}` : '';
    return `[已确认生成模型路由]\n${routeLine(LABELS[kind], route, deployment)}\n${CONFIRMED}`;
  }

  return Object.freeze<MediaRouteNotes>({
    appendMediaRouteNote(text, _selectedMediaModels, mediaRoutes) {
      const note = noteFor(text, mediaRoutes);
      return note ? `${text.trim()}\n\n${note}` : text.trim();
    },

    mediaRouteNoteForPrompt(text, _selectedMediaModels, mediaRoutes = {}, mode = 'confirmed') {
      if (mode === 'confirmed') return noteFor(text, mediaRoutes);
      const kind = requestedMediaKind(text);
      const route = kind && mediaRoutes[kind];
      return route ? `[生成模型路由]\n${PREFERENCE}\n${routeLine(kind, route)}` : '';
    },
  });
}

function routeLine(name: string, route: MediaRoute, deployment = ''): string {
  const { modelId, source, providerId, workflowId } = route;
  const workflow = workflowId ? `；workflow=${workflowId}` : '';
  return `${name}：${modelId}；执行=${source}/${providerId}${deployment}${workflow}`;
}

const withoutRoute = (label: string): string =>
  `当前请求已明确为${label}操作，不得再次询问媒体类型。当前工程尚未选择${label}路由；先刷新本机模型目录与工作流目录并自动绑定完整的本地产品组合。只有本机确实没有兼容组合时，才检索受信模型来源并进入带来源、许可、校验和与进度的下载流程；下载完成后恢复同一请求，不得把配置问题抛回用户，不得假装执行或改用其他模态。`;
