// An agent declares kinds of card: what they are for, their files, ports and preview. Nothing of them is ever run as code.
import {
  type CustomNodeDefinition as AnyDefinition,
  customNodeContract,
  customNodeRegistrationKey,
  normalizeCustomNodeFormats,
} from '../../../../config/canvas-model/kinds/custom-nodes.ts';
import {
  DRAWING_ANIMATION_PRESET,
  drawingSceneAgentContract,
} from '../../../../config/contracts/drawingAnimation.ts';
import { failure, messageOf } from '../../../../config/contracts/failure.ts';
import { equalJson, isNonBlank } from '../../../../config/contracts/json-values.ts';
import {
  closed,
  flag,
  list,
  oneOf,
  optional,
  type RecordOf,
  textUpTo,
  where,
} from '../../../../config/contracts/schema.ts';
import type { CustomNodeDefinition } from '../../../canvas-engine/custom-nodes/custom-node-definition.ts';
import type { CustomNodeRegistry } from '../../../canvas-engine/custom-nodes/custom-node-registry.ts';
import type { AgentMethod, MethodResult } from '../agent-method.ts';
import { ownMethod, reading } from '../method-rows.ts';

/**
 * The schema below and the catalog answer both take their limits from this contract, so what an
 * agent is told and what is accepted can't drift apart.
 */
const { dataTypes, previewKinds, maxPorts, maxFormats, textLimits } = customNodeContract;
const EXTENSION_TOOLS = [
  'workspace.list',
  'workspace.write',
  'asset.import',
  'plugin.install_cli',
  'connector.register',
  'tool.search',
];
const NEXT_STEP =
  '保存定义后，使用 canvas.edit addNode 创建 type: file 的节点，data:{customNodeTypeId:定义id} 自动补快照。输入输出端口按类型校验，普通派生连线使用 canvas-source/canvas-target。model 复用原生 GLB 预览；html 复用沙箱网页文件界面。通过项目内 HTML 文件与 asset.import 定制界面，通过已注册 CLI/MCP 扩展外部逻辑；不得修改应用源码或注入有宿主权限的节点代码。';

const LAYER_EDITS =
  'Change single layers of a drawing by canvas.edit updateNode with data {drawingLayerEdits: [{op: "add", layer}, {op: "update", layerId, patch}, {op: "remove", layerId}]}, and nothing else in data.';

/**
 * Takes the code first and the text later, so that one code can serve several messages. It only
 * builds the failure; the caller has to throw it.
 */
const coded = (code: string) => (text: string) => failure(code, { text });
const invalid = coded('CUSTOM_NODE_INPUT_INVALID');
const unknown = coded('CUSTOM_NODE_NOT_FOUND');

/**
 * An empty list is allowed, so an edit with inputTypes: [] can take away all inputs of a stored
 * kind. Equal types may repeat, as each place in the list is a port of its own.
 */
const PORT_TYPES = optional(list(oneOf(...dataTypes), 0, maxPorts));
/**
 * A format passes only if normalizing leaves exactly one extension of it: '*.CSV' becomes csv,
 * while 'a b' is refused.
 */
const FORMAT = where(textUpTo(80, 1), (format) => normalizeCustomNodeFormats([format]).length === 1);
/** Which of them belong together is checked when it is called: not every provider takes a schema that says so. */
const DEFINITION = {
  id: optional(textUpTo(textLimits.id, 1)),
  name: optional(textUpTo(textLimits.name, 1)),
  description: optional(textUpTo(textLimits.description)),
  instruction: optional(textUpTo(textLimits.instruction)),
  inputTypes: PORT_TYPES,
  outputTypes: PORT_TYPES,
  formats: optional(list(FORMAT, 1, maxFormats)),
  previewKind: optional(oneOf(...previewKinds)),
  enabled: optional(flag),
  validateOnly: optional(flag),
};
type Given = RecordOf<typeof DEFINITION>;

/**
 * Save and its preview both go through candidateOf, so a preview refuses the same declarations
 * that a save would refuse before it writes.
 */
export function createCustomNodeMethods(registry: CustomNodeRegistry): readonly AgentMethod[] {
  // The function is taken off the registry and called without it, so a registry whose lookup
  // relies on `this` would break here.
  const find = registry.findCustomNodeDefinition;

  // The definitions are listed anew at each call; the rest of the answer is fixed by the contract
  // and the constants above.
  function catalog() {
    return {
      ok: true,
      definitions: registry.listCustomNodeDefinitions(),
      dataTypes,
      previewKinds,
      registration: {
        requiredFormats: true,
        requiredFunction: 'nonblank description or instruction',
        formats: 'explicit-file-extensions',
        equivalence:
          'same description/instruction, preview, ordered port slots and normalized format set; no declared function falls back to exact name',
        preservesExistingIds: true,
      },
      capabilities: {
        declarativeDefinitions: true,
        editablePorts: true,
        declaredPortTypes: true,
        enforcedPortTypes: true,
        arbitraryCode: false,
        customInterface: 'sandboxed-html',
        model3dPreview: true,
        nativeHostCode: false,
        externalCode: 'registered-cli-or-mcp',
      },
      ports: {
        maxPerDirection: maxPorts,
        repeatedTypesAreIndependentSlots: true,
        inputs: 'custom-in-N (zero-based inputTypes index)',
        outputs: 'custom-out-N (zero-based outputTypes index)',
        generic: [
          { id: 'canvas-source', direction: 'output', dataType: 'asset' },
          { id: 'canvas-target', direction: 'input', dataType: 'asset' },
        ],
      },
      extensionTools: EXTENSION_TOOLS,
      persistence: 'local-browser-registry',
      nextStep: NEXT_STEP,
    };
  }

  function read(id: string) {
    const definition = find(id);
    if (!definition) throw unknown('未找到自定义节点定义');
    // Only the drawing preset gets the scene contract and the advice on layers, which would mean
    // nothing for other kinds.
    const isDrawing = id === DRAWING_ANIMATION_PRESET.id;
    return {
      ok: true,
      definition,
      ...(isDrawing && { drawingSceneContract: drawingSceneAgentContract(), changeLayers: LAYER_EDITS }),
    };
  }

  /** What would be saved, and what is there under the same function. */
  function candidateOf(params: Given) {
    // validateOnly is a wish about the call and not a part of the kind, so it is taken out before
    // the draft is put together.
    const { validateOnly: _, ...declared } = params;
    // From here on, `stored` tells an edit from a new kind. The checks for name, function and
    // formats are stricter when it is undefined.
    const stored = params.id === undefined ? undefined : find(params.id);
    if (params.id !== undefined && !stored) throw unknown('编辑的定义不存在；创建定义时请省略 id');
    if (!stored && !isNonBlank(params.name)) throw invalid('创建定义需要 name');
    // An edit that leaves formats out keeps the stored ones.
    const formats = normalizeCustomNodeFormats(params.formats ?? stored?.formats);
    // A new kind must have formats. A stored kind without them can still be edited as long as the
    // call doesn't mention formats, so {id, enabled: false} goes through.
    if (formats.length === 0 && (!stored || params.formats !== undefined)) {
      throw invalid('必须明确声明 formats：支持的文件扩展名，例如 glb、png；不能省略或使用任意格式。');
    }
    // One of the two is enough, but blank text doesn't count.
    if (!stored && ![params.description, params.instruction].some(isNonBlank)) {
      throw invalid('创建节点必须通过 description 或 instruction 明确声明功能；显示名称不能替代功能声明。');
    }
    // The order matters: declared fields replace stored ones, and the normalized formats come
    // last, or the raw spelling from the call would win.
    const draft = { ...stored, ...declared, formats };
    const key = customNodeRegistrationKey(draft as AnyDefinition);
    // An edit by id is not compared with other kinds. For a new one, a stored kind with an equal
    // key is taken as the same, unless it has no formats.
    const same = stored
      ? undefined
      : registry
          .listCustomNodeDefinitions()
          .find((each) => customNodeRegistrationKey(each) === key && each.formats.length > 0);
    // Reusing a disabled kind without a word would hand out one that is switched off. A call that
    // sets enabled, to either value, has made the choice and passes.
    if (same && !same.enabled && params.enabled === undefined) {
      throw coded('CUSTOM_NODE_DISABLED')(
        `相同定义 ${same.id} 已停用；请明确设置 enabled:true 复用并启用，或按现有 id 编辑。`,
      );
    }
    return { draft, same };
  }

  function preview(params: Given) {
    const { draft, same } = candidateOf(params);
    const enabled = params.enabled ?? same?.enabled;
    // For a reused kind this shows the stored id, name and texts, with only formats and enabled
    // taken from the call. A new kind is shown as its draft and has no id yet.
    const definition = same ? { ...same, formats: draft.formats, enabled } : draft;
    return {
      ok: true,
      validated: true,
      persisted: false,
      status: 'validation_only',
      reused: same !== undefined,
      definition,
    };
  }

  function save(params: Given, actionId: string): MethodResult {
    const { draft, same } = candidateOf(params);
    // Checked after candidateOf, so a bad declaration is reported as such even where there is no
    // storage. A preview doesn't get here and needs none.
    if (!globalThis.window?.localStorage) {
      throw coded('CUSTOM_NODE_STORAGE_UNAVAILABLE')('自定义节点需要可用的浏览器本地存储');
    }
    let saved: CustomNodeDefinition;
    try {
      // The draft is handed over even when a match was found. `same` only feeds the reused flag,
      // and the registry itself settles which id is kept.
      saved = registry.saveCustomNodeDefinition(draft);
    } catch (error) {
      throw coded('CUSTOM_NODE_SAVE_FAILED')(`自定义节点保存失败：${messageOf(error)}`);
    }
    // Success is claimed only after the definition has been looked up again and equals what the
    // save returned. Otherwise readBackVerified below would be an empty promise.
    const definition = find(saved.id);
    if (!definition || !equalJson(definition, saved)) {
      throw coded('CUSTOM_NODE_PERSISTENCE_FAILED')('保存后读取的定义不一致，无法确认持久化');
    }
    // The action id ties this receipt to one call: evidence is read from it only for the action
    // with the same id.
    const registryReceipt = {
      type: 'custom-node-registry',
      method: 'custom_node.save',
      pluginId: 'core-canvas',
      actionId,
      acknowledged: true,
      definition,
    };
    return {
      data: {
        ok: true,
        validated: true,
        persisted: true,
        reused: same !== undefined,
        definition,
        persistence: { registry: 'local-browser-registry', readBackVerified: true },
        registryReceipt,
      },
    };
  }

  return [
    reading({
      method: 'custom_node.catalog',
      description:
        'Discover the kinds of card that people have declared, with the data types, previews, formats and ports that a kind can have, and the limits of code and interface.',
      read: catalog,
    }),
    reading({
      method: 'custom_node.read',
      description: 'Read one kind of card by its exact id from custom_node.catalog.',
      parameters: { id: textUpTo(textLimits.id, 1) },
      read: ({ id }) => read(id),
    }),
    ownMethod({
      method: 'custom_node.save',
      description:
        'Declare a kind of file card, or edit a part of one by its id: name, what it is for, its file extensions, preview and typed ports. A new one needs a name, formats and a description or an instruction. One with the same function and formats is used again and keeps its id and name. With validateOnly nothing is saved. Cards on the canvas keep what they were made with: update them with canvas.edit.',
      parameters: closed(DEFINITION),
      preview: async (params) => ({ data: preview(params) }),
      // Only a literal true keeps the call from writing. It then gives the same answer as the
      // preview above, with persisted: false.
      execute: async (params, { actionId }) =>
        params.validateOnly === true ? { data: preview(params) } : save(params, actionId),
    }),
  ];
}
