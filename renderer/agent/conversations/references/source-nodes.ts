// Which cards a request means as its source: by their ids, or because it speaks of one that is there.
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import {
  type ComposerReference,
  nodeReference,
} from '../../../../config/contracts/agents/composer-references.ts';
import type { CanvasDocument } from '../../../../config/contracts/canvas-document.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import type { ProjectAsset } from '../../../../config/contracts/project-asset.ts';
import { type CheckedReferences, checkComposerReferences } from './reference-checks.ts';

export interface SourceNodes {
  /** Named by an id. */
  readonly explicit: boolean;
  /** The request speaks of a source. */
  readonly required: boolean;
  readonly references: readonly ComposerReference[];
}

export interface CanvasSelection {
  readonly projectId: string;
  readonly canvasId: string;
  readonly nodeIds: readonly string[];
}

/**
 * One character and up to 239 more, so at most 240. Kept as a string, because it is built into
 * several patterns.
 */
const ID = '[A-Za-z0-9][A-Za-z0-9:_-]{0,239}';
const MEDIA = '图像|图片|音频|视频|3D|模型';
/**
 * Takes JSON as well as prose: `"sourceNodeId": "sea"` and `sourceNodeId 为 sea` both capture
 * `sea`. The `g` flag is required by `matchAll`.
 */
const NAMED = new RegExp(String.raw`\bsourceNodeId["']?\s*[:=为是]\s*["']?(${ID})`, 'g');
/**
 * The same opening without an id behind it, to notice an assignment whose value NAMED couldn't
 * read. It has no `g` flag, so `test` keeps no position between calls.
 */
const ASSIGNED = /\bsourceNodeId["']?\s*[:=为是]/;
const CLAUSES = /[，,。；;\r\n]/;
/**
 * Anchored to the start of a clause: `编辑图片节点 sea` names a source, `不要编辑图片节点 sea` doesn't. That is
 * why the text is split by CLAUSES first.
 */
const CLAUSE_FORMS = [
  new RegExp(String.raw`^\s*请?[仅只]执行空?音频节点\s+(${ID})`),
  new RegExp(
    String.raw`^\s*请?[仅只]?(?:处理|编辑|重绘)(?:当前工程\s+[A-Za-z0-9:_-]+\s*的)?(?:原|已有|现有)?(?:${MEDIA})节点\s+(${ID})`,
  ),
];
const EXISTING = new RegExp(
  [
    `(?:已有|现有)的?(?:${MEDIA}|画布)?节点`,
    '当前(?:选中|选择|节点)',
    '引用节点',
    String.raw`existing\s+(?:canvas\s+)?(?:image|audio|video|3d|model|node)`,
    String.raw`(?:current(?:ly)?\s+)?selected\s+node`,
    'referenced node',
  ].join('|'),
  'i',
);
const NEW = new RegExp(
  [
    String.raw`(?:新建|创建|添加)\s*(?:一个|新的|无资产|空白|空)*\s*(?:${MEDIA})节点`,
    String.raw`\b(?:create|add)\s+(?:(?:a|an|new|empty|blank)\s+)*(?:image|audio|video|3d|model)\s+node\b`,
  ].join('|'),
  'i',
);

export function sourceNodeReferencesFromText(
  text: string,
  document: Pick<CanvasDocument, 'nodes'>,
  projectId: string,
): SourceNodes {
  // Each word that could be an id, once. What may be a plain word names no card.
  const words = new Set(text.match(new RegExp(ID, 'g'))?.filter((word) => /[\d:_]/.test(word)));
  const isThere = nodesById(document as CanvasDocument);
  const mentioned = [...words].filter((word) => isThere.has(word));
  // Ids named here aren't looked up in the document; a wrong one becomes a reference all the same,
  // so that a later check can refuse it instead of its being dropped unnoticed.
  const named = [
    ...[...text.matchAll(NAMED)].map(([, id]) => id!),
    ...text.split(CLAUSES).flatMap((clause) => {
      const id = CLAUSE_FORMS.map((form) => form.exec(clause)?.[1]).find(Boolean);
      // Once a clause names a source, the other known ids in that clause belong to it too.
      return id ? [id, ...mentioned.filter((other) => clause.includes(other))] : [];
    }),
  ];
  const pointsAtExisting = EXISTING.test(text);
  if (named.length === 0 && /\bsourceNodeId\b/.test(text)) {
    // The bare word may stand in a request for a new card, as in `创建图片节点，sourceNodeId 留空`. With no
    // such request, or if it also speaks of an existing card, the source is unclear.
    const isUnclear = mentioned.length === 0 && (!NEW.test(text) || pointsAtExisting);
    if (ASSIGNED.test(text) || isUnclear) throw failure('MEDIA_SOURCE_NODE_IDENTITY_INVALID');
  }
  // Named ids outrank those merely mentioned. An id can be found by both ways of naming, hence the
  // set.
  const ids = named.length > 0 ? [...new Set(named)] : mentioned;
  return {
    explicit: named.length > 0,
    required: ids.length > 0 || pointsAtExisting,
    references: ids.map((id) => nodeReference(projectId, id, id)),
  };
}

/** Of one that is there, without saying which. */
export const speaksOfChosenNode = (text: string): boolean => EXISTING.test(text);

/** The chosen cards stand for a source that the request speaks of and doesn't name. */
export function checkCanvasSelectionReferences(
  document: Pick<CanvasDocument, 'nodes' | 'hiddenAssetIds'>,
  selection: CanvasSelection | undefined,
  context: {
    userText: string;
    projectId: string;
    canvasId: string;
    assetsById: Readonly<Record<string, ProjectAsset>>;
  },
): CheckedReferences {
  const { userText, projectId, canvasId } = context;
  const nothing = { valid: [], invalid: [] };
  if (!selection?.nodeIds.length) return nothing;
  const { required, references } = sourceNodeReferencesFromText(userText, document, projectId);
  // Whatever the text itself points at wins over the selection.
  if (!required || references.length > 0) return nothing;
  // Compared only once the selection is needed, so that one left over from another canvas doesn't
  // fail an unrelated message.
  if (selection.projectId !== projectId || selection.canvasId !== canvasId) {
    throw failure('AGENT_CANVAS_SELECTION_SCOPE_MISMATCH');
  }
  const chosen = selection.nodeIds.map((id) => nodeReference(projectId, id, id));
  // Chosen cards pass the same check as typed references, so a hidden or vanished one ends up in
  // `invalid`.
  return checkComposerReferences(document, chosen, context);
}
