// An agent declares kinds of card: what they are for, their files, ports and preview. Nothing of them is ever run as code.
import {
  type CustomNodeDefinition as AnyDefinition,
  customNodeContract,
  customNodeRegistrationKey,
  isPortList,
  normalizeCustomNodeFormats,
} from '../../../../config/canvas-model/kinds/custom-nodes.ts';
import {
  DRAWING_ANIMATION_PRESET,
  drawingSceneAgentContract,
} from '../../../../config/contracts/drawingAnimation.ts';
import { failure, messageOf } from '../../../../config/contracts/failure.ts';
import {
  equalJson,
  isBoolean,
  isNonBlank,
  isText,
  isTextUpTo,
  type JsonObject,
} from '../../../../config/contracts/json-values.ts';
import type { CustomNodeDefinition } from '../../../canvas-engine/custom-nodes/custom-node-definition.ts';
import type { CustomNodeRegistry } from '../../../canvas-engine/custom-nodes/custom-node-registry.ts';
import type { AgentMethod, MethodResult } from '../agent-method.ts';
import { type OwnMethod, ownMethod } from '../method-rows.ts';

const { dataTypes, previewKinds, maxPorts, maxFormats, textLimits } = customNodeContract;
const TEXTS = ['id', 'name', 'description', 'instruction'] as const;
const PORTS = ['inputTypes', 'outputTypes'] as const;
const FIELDS: readonly string[] = [...TEXTS, ...PORTS, 'formats', 'previewKind', 'enabled', 'validateOnly'];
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

const coded = (code: string) => (text: string) => failure(code, { text });
const invalid = coded('CUSTOM_NODE_INPUT_INVALID');
const unknown = coded('CUSTOM_NODE_NOT_FOUND');

const text = (limit: number, minLength = 0) => ({ type: 'string', minLength, maxLength: limit });
const ports = { type: 'array', items: { type: 'string', enum: [...dataTypes] }, maxItems: maxPorts };
/** Which of them belong together is checked when it is called: not every provider takes a schema that says so. */
const SAVE_SCHEMA = {
  type: 'object',
  properties: {
    id: text(textLimits.id, 1),
    name: text(textLimits.name, 1),
    description: text(textLimits.description),
    instruction: text(textLimits.instruction),
    inputTypes: ports,
    outputTypes: ports,
    formats: { type: 'array', items: text(80, 1), minItems: 1, maxItems: maxFormats },
    previewKind: { type: 'string', enum: [...previewKinds] },
    enabled: { type: 'boolean' },
    validateOnly: { type: 'boolean' },
  },
  additionalProperties: false,
};

export function createCustomNodeMethods(registry: CustomNodeRegistry): readonly AgentMethod[] {
  const find = registry.findCustomNodeDefinition;

  function catalog(params: JsonObject) {
    if (Object.keys(params).length > 0) throw invalid('custom_node.catalog takes no parameters');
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

  function read({ id, ...others }: JsonObject) {
    if (!isNonBlank(id) || Object.keys(others).length > 0) throw invalid('id 必须是非空字符串');
    const definition = find(id);
    if (!definition) throw unknown('未找到自定义节点定义');
    const isDrawing = id === DRAWING_ANIMATION_PRESET.id;
    return { ok: true, definition, ...(isDrawing && { drawingSceneContract: drawingSceneAgentContract() }) };
  }

  /** What would be saved, and what is there under the same function. */
  function candidateOf(params: JsonObject) {
    checkFields(params);
    const { validateOnly: _, ...declared } = params;
    const stored = isText(params.id) ? find(params.id) : undefined;
    if (params.id !== undefined && !stored) throw unknown('编辑的定义不存在；创建定义时请省略 id');
    if (!stored && params.name === undefined) throw invalid('创建定义需要 name');
    const formats = normalizeCustomNodeFormats(params.formats ?? stored?.formats);
    if (formats.length === 0 && (!stored || params.formats !== undefined)) {
      throw invalid('必须明确声明 formats：支持的文件扩展名，例如 glb、png；不能省略或使用任意格式。');
    }
    if (!stored && ![params.description, params.instruction].some(isNonBlank)) {
      throw invalid('创建节点必须通过 description 或 instruction 明确声明功能；显示名称不能替代功能声明。');
    }
    const draft = { ...stored, ...declared, formats };
    const key = customNodeRegistrationKey(draft as AnyDefinition);
    const same = stored
      ? undefined
      : registry
          .listCustomNodeDefinitions()
          .find((each) => customNodeRegistrationKey(each) === key && each.formats.length > 0);
    if (same && !same.enabled && params.enabled === undefined) {
      throw coded('CUSTOM_NODE_DISABLED')(
        `相同定义 ${same.id} 已停用；请明确设置 enabled:true 复用并启用，或按现有 id 编辑。`,
      );
    }
    return { draft, same };
  }

  function preview(params: JsonObject) {
    const { draft, same } = candidateOf(params);
    const enabled = isBoolean(params.enabled) ? params.enabled : same?.enabled;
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

  function save(params: JsonObject, actionId: string): MethodResult {
    const { draft, same } = candidateOf(params);
    if (!globalThis.window?.localStorage) {
      throw coded('CUSTOM_NODE_STORAGE_UNAVAILABLE')('自定义节点需要可用的浏览器本地存储');
    }
    let saved: CustomNodeDefinition;
    try {
      saved = registry.saveCustomNodeDefinition(draft);
    } catch (error) {
      throw coded('CUSTOM_NODE_SAVE_FAILED')(`自定义节点保存失败：${messageOf(error)}`);
    }
    const definition = find(saved.id);
    if (!definition || !equalJson(definition, saved)) {
      throw coded('CUSTOM_NODE_PERSISTENCE_FAILED')('保存后读取的定义不一致，无法确认持久化');
    }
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

  const rows: readonly OwnMethod[] = [
    {
      method: 'custom_node.catalog',
      description:
        'Discover the kinds of card that people have declared, with the data types, previews, formats and ports that a kind can have, and the limits of code and interface.',
      inputSchema: { type: 'object', properties: {}, additionalProperties: false },
      execute: async (params) => ({ data: catalog(params) }),
    },
    {
      method: 'custom_node.read',
      description: 'Read one kind of card by its exact id from custom_node.catalog.',
      inputSchema: {
        type: 'object',
        properties: { id: text(textLimits.id, 1) },
        required: ['id'],
        additionalProperties: false,
      },
      execute: async (params) => ({ data: read(params) }),
    },
    {
      method: 'custom_node.save',
      description:
        'Declare a kind of file card, or edit a part of one by its id: name, what it is for, its file extensions, preview and typed ports. A new one needs a name, formats and a description or an instruction. One with the same function and formats is used again and keeps its id and name. With validateOnly nothing is saved. Cards on the canvas keep what they were made with: update them with canvas.edit.',
      inputSchema: SAVE_SCHEMA,
      preview: async (params) => ({ data: preview(params) }),
      execute: async (params, { actionId }) =>
        params.validateOnly === true ? { data: preview(params) } : save(params, actionId),
    },
  ];
  return rows.map(ownMethod);
}

function checkFields(params: JsonObject): void {
  const foreign = Object.keys(params).filter((name) => !FIELDS.includes(name));
  if (foreign.length > 0) throw invalid(`不支持的字段：${foreign.join(', ')}`);
  if (params.validateOnly !== undefined && !isBoolean(params.validateOnly)) {
    throw invalid('validateOnly 必须是布尔值');
  }
  for (const name of TEXTS) {
    const value = params[name];
    const mustSay = name === 'id' || name === 'name';
    if (value === undefined || (isTextUpTo(value, textLimits[name]) && !(mustSay && !isNonBlank(value))))
      continue;
    throw invalid(`${name} 必须是长度不超过 ${textLimits[name]} 的${mustSay ? '非空' : ''}字符串`);
  }
  for (const name of PORTS) {
    if (params[name] !== undefined && !isPortList(params[name])) {
      throw invalid(`${name} 必须是有效字符串数组，类型必须来自 catalog.dataTypes`);
    }
  }
  const { formats, previewKind, enabled } = params;
  const isFormat = (format: unknown) => normalizeCustomNodeFormats([format]).length === 1;
  const areFormats = Array.isArray(formats) && formats.length <= maxFormats && formats.every(isFormat);
  if (formats !== undefined && !areFormats) {
    throw invalid('formats 必须是有效字符串数组，请声明明确的文件扩展名');
  }
  if (previewKind !== undefined && !previewKinds.some((kind) => kind === previewKind)) {
    throw invalid('previewKind 必须来自 catalog.previewKinds；GLB 使用 model，HTML 界面使用 html');
  }
  if (enabled !== undefined && !isBoolean(enabled)) throw invalid('enabled 必须是布尔值');
}
