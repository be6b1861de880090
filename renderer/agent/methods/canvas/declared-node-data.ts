// What an agent writes into cards of a declared kind, and into drawings: a card carries its whole declaration along, and a
// drawing is always one that can be opened.
import {
  customNodeContract,
  isPortList,
  normalizeCustomNodeFormats,
} from '../../../../config/canvas-model/kinds/custom-nodes.ts';
import {
  applyDrawingLayerEdits,
  isDrawingAnimationNode,
  normalizeDrawingScene,
} from '../../../../config/contracts/drawingAnimation.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import {
  isNonBlank,
  isText,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../../config/contracts/json-values.ts';
import type { NodeData } from '../../../../config/contracts/node-data/node-data.ts';
import type { CustomNodeDefinition } from '../../../canvas-engine/custom-nodes/custom-node-definition.ts';
import {
  customNodeDefinitionFromNode,
  customNodeSnapshotFields,
} from '../../../canvas-engine/custom-nodes/custom-node-snapshot.ts';

/**
 * Gives undefined for an id it doesn't know; then the card's own data has to hold the whole
 * declaration.
 */
type Find = (id: string) => CustomNodeDefinition | undefined;

const { previewKinds, maxFormats } = customNodeContract;
/**
 * All of these have to be there before a definition is built from data. One that is undefined is
 * enough for a refusal; an empty list or text still counts as there.
 */
const SNAPSHOT = [
  'customNodeTypeId',
  'customNodeDescription',
  'customNodeInstruction',
  'customNodeFormats',
  'customNodePreviewKind',
  'customNodeInputTypes',
  'customNodeOutputTypes',
];

/**
 * The code stands in the text as well, so a reader who is shown only the text can still tell the
 * cases apart.
 */
const coded = (code: string, text = '') => failure(code, { text: text ? `${code}: ${text}` : code });

/** Throws what speaks against it. */
export function declaredNodeData(
  node: { readonly type: string; readonly data: JsonObject } | undefined,
  type: string,
  given: JsonObject,
  find: Find,
): JsonObject {
  // Drawings are settled first: data without a field of a custom node leaves right below, with its
  // scene already normalized or edited.
  const data = withDrawing(node, given);
  if (!Object.keys(data).some((name) => name.startsWith('customNode'))) return data;
  checkCustomNodeDataFields(data);
  if (type !== 'file') throw coded('CUSTOM_NODE_REQUIRES_FILE', '自定义声明只能用于文件节点。');
  const current = objectOf(node?.data);
  // An update needn't repeat the id: the stored one stands in for it. A new card has none stored,
  // so it must name one.
  const { customNodeTypeId = current.customNodeTypeId } = data;
  if (!isNonBlank(customNodeTypeId)) throw coded('CUSTOM_NODE_ID_REQUIRED');
  // Stored "a" and given "b" make it another kind, and then nothing stored under "a" is mixed into
  // the new declaration.
  const isOther = node === undefined || current.customNodeTypeId !== customNodeTypeId;
  // What `find` knows goes first. Otherwise the same kind may be completed from the stored card,
  // so a change of the description alone is enough, while another kind has to bring all the fields
  // of SNAPSHOT itself.
  const definition = find(customNodeTypeId) ?? definitionIn(isOther ? data : { ...current, ...data });
  if (!definition.enabled) throw coded('CUSTOM_NODE_DISABLED');
  // Later parts win: the definition fills gaps, what the card already holds overrides it, and what
  // is given now overrides both. For the same kind the result therefore carries all of the stored
  // data, not just what was given.
  const whole: JsonObject = {
    ...customNodeSnapshotFields(definition),
    ...(!isOther && current),
    ...data,
  };
  // Done after the merge, so formats that come from the definition or the stored card get the same
  // form as given ones.
  if (whole.customNodeFormats !== undefined) {
    whole.customNodeFormats = normalizeCustomNodeFormats(whole.customNodeFormats);
  }
  // Asked only of a new card, and of the merged data: formats or a description that the definition
  // brings are enough.
  if (node === undefined) requireDeclaration(whole);
  const { name } = definition;
  // A card that becomes another kind is called after its definition unless a title or name is
  // given; within the same kind the merged ones stay.
  return isOther ? { ...whole, title: data.title ?? name, name: data.name ?? name } : whole;
}

/**
 * Takes both drawing fields out of the given data and puts back at most a finished `drawingScene`;
 * the edits themselves are never passed on.
 */
function withDrawing(node: { data: JsonObject; type: string } | undefined, given: JsonObject): JsonObject {
  const { drawingLayerEdits, drawingScene, ...data } = given;
  if (drawingLayerEdits === undefined) {
    return drawingScene === undefined ? data : { ...data, drawingScene: normalizeDrawingScene(drawingScene) };
  }
  // Edits need a scene to start from, so the card has to be a drawing already. A whole scene
  // beside them would leave two starting points, and a new kind would change the card under them.
  const isOwn = isDrawingAnimationNode(node) && drawingScene === undefined && !('customNodeTypeId' in data);
  if (!isOwn) {
    throw failure('DRAWING_SCENE_INVALID', { text: '绘图动画：请在现有绘图节点上单独提交图层修改。' });
  }
  return { ...data, drawingScene: applyDrawingLayerEdits(node!.data.drawingScene, drawingLayerEdits) };
}

/**
 * Looks only at what is given, before anything is merged; a field that is undefined passes, as
 * leaving it out means no change.
 */
export function checkCustomNodeDataFields(data: JsonObject): void {
  // The names alone decide, whatever their values: each one that begins with customNodeCode or
  // customNodeInterface is refused, whatever follows.
  if (Object.keys(data).some((name) => /^customNode(?:Code|Interface)/.test(name))) {
    throw coded(
      'CUSTOM_NODE_EXECUTABLE_UNSUPPORTED',
      '自定义节点支持声明、资产和约束，不支持执行节点代码或界面代码。',
    );
  }
  const { customNodeTypeId: id, customNodePreviewKind: preview, customNodeFormats: formats } = data;
  if (id !== undefined && !isNonBlank(id)) throw coded('CUSTOM_NODE_ID_INVALID');
  for (const name of ['customNodeDescription', 'customNodeInstruction']) {
    if (data[name] !== undefined && !isText(data[name])) throw coded('CUSTOM_NODE_FIELD_INVALID', name);
  }
  if (preview !== undefined && !previewKinds.some((kind) => kind === preview)) {
    throw coded('CUSTOM_NODE_PREVIEW_INVALID');
  }
  // Each format is normalized by itself and has to come out as exactly one, so a bad entry can't
  // vanish among good ones. An empty list passes here; for a new card `requireDeclaration` looks
  // at what is left.
  const areFormats =
    Array.isArray(formats) &&
    formats.length <= maxFormats &&
    formats.every((format) => normalizeCustomNodeFormats([format]).length === 1);
  if (formats !== undefined && !areFormats) throw coded('CUSTOM_NODE_FIELD_INVALID', 'customNodeFormats');
  for (const name of ['customNodeInputTypes', 'customNodeOutputTypes']) {
    if (data[name] !== undefined && !isPortList(data[name])) throw coded('CUSTOM_NODE_FIELD_INVALID', name);
  }
}

/** Of a kind that this browser doesn't know. */
function definitionIn(data: JsonObject): CustomNodeDefinition {
  if (SNAPSHOT.some((name) => data[name] === undefined)) {
    throw coded('CUSTOM_NODE_DEFINITION_UNKNOWN', '未找到定义，请提供完整声明快照。');
  }
  const definition = customNodeDefinitionFromNode(data as NodeData);
  if (!definition) throw coded('CUSTOM_NODE_SNAPSHOT_INVALID');
  return definition;
}

/**
 * One extension and either a description or an instruction are the least that a new card must
 * declare; blank texts don't count.
 */
function requireDeclaration({
  customNodeFormats,
  customNodeDescription,
  customNodeInstruction,
}: JsonObject): void {
  if (listOf(customNodeFormats).length === 0) {
    throw coded('CUSTOM_NODE_FORMATS_REQUIRED', '创建自定义文件节点必须明确声明支持的文件扩展名。');
  }
  if (![customNodeDescription, customNodeInstruction].some(isNonBlank)) {
    throw coded('CUSTOM_NODE_FUNCTION_REQUIRED', '创建自定义文件节点必须明确声明功能。');
  }
}
