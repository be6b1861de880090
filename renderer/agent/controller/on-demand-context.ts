// What whoever works gets to read besides: only what its request speaks of.
import { sha256Hex } from '../../../config/contracts/values/sha256.ts';
import type { ControllerRole, RoleTexts } from './roles.ts';

export interface KnowledgeProfile {
  readonly id: string;
  readonly path: string;
  readonly content: string;
  readonly sha256: string;
}

const SUBJECTS: readonly (readonly [id: string, words: RegExp])[] = [
  ['provider-failures', /失败|错误|重试|中断|超时|恢复|fail|error|retry|timeout|recover/i],
  [
    'media-evidence',
    /图片|图像|视频|音频|剪辑|字幕|导出|生成|媒体|snapshot|image|video|audio|clip|caption|export|render/i,
  ],
  ['model-routing', /模型|生成|制作|影片|短片|工作流|comfy|provider|本地|云端|model|workflow|local|cloud/i],
];

export function selectKnowledgeProfiles(
  role: ControllerRole,
  request: string,
  { knowledge, documents }: Pick<RoleTexts, 'knowledge' | 'documents'>,
): KnowledgeProfile[] {
  if (role === 'router' || role === 'planner') return [];
  return SUBJECTS.filter(([, words]) => words.test(request)).map(([id]) => {
    const path = knowledge[id] ?? '';
    const content = documents[path];
    if (!content) throw new Error(`AGENT_KNOWLEDGE_PROFILE_MISSING:${id}`);
    return { id, path, content, sha256: sha256Hex(content) };
  });
}

export interface OfferedTool {
  readonly method: string;
  readonly isRead: boolean;
}

export const onDemandContext = (
  tools: readonly OfferedTool[],
  knowledge: readonly KnowledgeProfile[],
): string =>
  [
    tools.length > 0 &&
      `Available tool names (schemas are supplied through the native tool catalog): ${tools
        .map(({ method, isRead }) => `${method}[${isRead ? 'read' : 'write'}]`)
        .join(', ')}`,
    ...knowledge.map(({ path, content }) => `On-demand knowledge ${path}:\n${content}`),
  ]
    .filter(Boolean)
    .join('\n\n');
