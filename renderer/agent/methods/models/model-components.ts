// Whether ComfyUI, as it runs now, has all that a model needs; the one that this program manages can be started for it.
import { inspectPromptInputs } from '../../../../config/contracts/comfy/comfy-input-constraints.ts';
import { removeComfyModelProductLoraSlot } from '../../../../config/contracts/comfy/compiler/lora-slot.ts';
import { compileRepeatedInputBlocks } from '../../../../config/contracts/comfy/compiler/repeated-inputs.ts';
import type { ComfyPromptGraph } from '../../../../config/contracts/comfy/prompt-graph.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import {
  isNonBlank,
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../../config/contracts/json-values.ts';
import type { ModelProduct } from '../../../../config/contracts/models/product-projection.ts';
import { selectModelProductInspectionTemplate } from '../../../../config/contracts/models/template-binding.ts';
import type { LocalBackend } from '../../../backend/local-backend.ts';
import { readComfyNodes } from '../../../model-routes/comfy-nodes.ts';

/** What a run would be given. */
export interface ModelInvocation {
  modeId?: string;
  parameters?: JsonObject;
  inputs?: readonly { inputId: string }[];
}

/**
 * `missing` lists names for people to read, and canEnable says whether a second call with enable
 * set could help. An unavailable service has an empty list, since nothing could be compared.
 */
export interface ComponentCheck {
  status: 'ready' | 'missing' | 'unavailable';
  canEnable: boolean;
  missing: string[];
  message: string;
}

interface TemplateIssue {
  node_id?: string;
  class_type?: string;
  parameter?: string;
  code: string;
}

/**
 * Kept as text because URL.port is a string.
 */
const MANAGED_PORT = '18188';
const LOCAL_HOSTS = ['localhost', '127.0.0.1'];

const refuse = (text: string) => failure('MODEL_COMPONENTS_UNCHECKED', { text });

/**
 * The check narrows step by step: the connection, then the service's node catalogue, then the
 * declared loaders, then the templates. What can't be checked at all is thrown; what was checked
 * and found lacking is returned.
 */
export async function checkModelRuntimeComponents(
  bridge: LocalBackend,
  product: ModelProduct,
  enable: boolean,
  invocation?: ModelInvocation,
): Promise<ComponentCheck> {
  const { requirements = [] } = product.executionProfile.runtimePolicy ?? {};
  // Several rules may name the same loader, which should be reported once.
  const loaders = [...new Set(requirements.flatMap((rule) => rule.loaders ?? []))];
  // With an invocation the templates alone can decide, so a product without declared loaders is
  // still checked.
  if (loaders.length === 0 && !invocation) throw refuse('这个模型还没有声明需要检查的加载组件。');
  const connection = await bridge.comfyConnectionRead();
  if (connection.inferenceServiceMode === 'local-adapter') {
    throw refuse('请先在模型设置中选择 ComfyUI 生成后端。');
  }
  const { serviceId, inferenceServiceMode, localComfyUrl } = connection;
  // URL.parse gives null for a malformed address instead of throwing. Such a service then counts
  // as not managed, and no origin is demanded of it.
  const url = inferenceServiceMode === 'local-comfyui' ? URL.parse(localComfyUrl) : null;
  const isManaged = url?.port === MANAGED_PORT && LOCAL_HOSTS.includes(url.hostname);
  const { runtimeEnsure, runtimeRelease } = bridge;
  // Must come before runtimeEnsure, so that a refusal leaves nothing to release.
  if (enable && !isManaged) throw refuse('只能为Fabrio托管的本机服务启用随附组件。');
  // Stands outside the try: if it fails, the finally block doesn't run and nothing is released
  // that was never obtained.
  if (enable) await runtimeEnsure({ kind: 'comfyui' });
  try {
    const request = { ...(serviceId && { serviceId }), ...(url && { expectedOrigin: url.origin }) };
    // A failed read is an answer only for the managed service when nobody asked to start it. In
    // the other cases the caller gets the error itself.
    const answer = await readComfyNodes(bridge, request).catch((error: unknown) => {
      if (enable || !isManaged) throw error;
      return undefined;
    });
    if (answer === undefined) {
      const message = '尚未连上本机生成服务。可以启动服务，同时启用随Fabrio提供的组件。';
      return { status: 'unavailable', canEnable: true, missing: [], message };
    }
    const catalogue = answer.nodes;
    // An empty catalogue would make every component look missing, so it is refused as no answer.
    if (!catalogue || Object.keys(catalogue).length === 0) {
      throw refuse('生成服务未返回有效组件目录。');
    }
    // Once the components have been enabled in this call, offering it again would lead nowhere.
    const canEnable = isManaged && !enable;
    // With an invocation the declared loaders are passed over and the templates below decide.
    // hasOwn keeps inherited names such as toString from passing as nodes.
    const missing = invocation ? [] : loaders.filter((name) => !Object.hasOwn(catalogue, name));
    if (missing.length > 0) {
      const advice = canEnable ? '可启用随Fabrio提供的组件。' : '请检查所选后端的节点安装情况。';
      const message = `生成服务缺少组件：${missing.join('、')}。${advice}`;
      return { status: 'missing', canEnable, missing, message };
    }
    const { issues, templateOnly } = await inspectModelExecutionTemplates(
      bridge,
      product,
      catalogue,
      invocation,
    );
    if (issues.length > 0) {
      const names = [...new Set(issues.map(nameOf))];
      // Starting the bundled components can only add node types. A single issue of another kind,
      // such as a bad parameter, therefore withdraws the offer.
      return {
        status: 'missing',
        canEnable: canEnable && issues.every(({ code }) => code === 'node_type_missing'),
        missing: names,
        message: `当前执行模板与已连接服务的检查未通过：${names.join('、')}。`,
      };
    }
    return {
      status: 'ready',
      canEnable: false,
      missing: [],
      message: readyMessage(product, templateOnly, invocation),
    };
  } finally {
    // Runs after each return and throw above, so the hold taken by runtimeEnsure is given back
    // even when components are missing.
    if (enable) await runtimeRelease({ kind: 'comfyui' });
  }
}

/**
 * Gives for example CheckpointLoaderSimple.ckpt_name, or the node's id where its class isn't
 * known.
 */
const nameOf = ({ class_type, node_id, parameter }: TemplateIssue) =>
  (class_type || `节点 ${node_id}`) + (parameter ? `.${parameter}` : '');

function readyMessage(
  { capabilityProfile }: ModelProduct,
  templateOnly: boolean,
  { modeId, parameters = {}, inputs = [] }: ModelInvocation = {},
): string {
  if (!templateOnly) return '所需组件及参数已通过当前生成服务检查。';
  // An unknown modeId leaves this undefined; then only the controls of the whole profile are
  // looked at, and no inputs are asked for.
  const mode = capabilityProfile.modes.find(({ id }) => id === modeId);
  // A prompt of blanks counts as not filled in. A mode that allows an empty prompt ends the matter
  // before any control is read.
  const needsPrompt =
    !mode?.allowEmptyPrompt &&
    [...capabilityProfile.controls, ...(mode?.controls ?? [])].some(
      (control) =>
        control.required &&
        (control.id === 'prompt' || control.nodeField === 'prompt') &&
        !isNonBlank(parameters[control.id]),
    );
  // One input may be connected several times: with a minimum of 2 and one connection, the message
  // still asks for material.
  const countOf = (id: string) => inputs.filter(({ inputId }) => inputId === id).length;
  const needsInputs = mode?.inputs.some(({ id, minimum }) => countOf(id) < (minimum ?? 0));
  // isText drops the false and undefined of steps that aren't needed.
  const steps = [needsPrompt && '填写提示词', needsInputs && '连接必需的参考素材'].filter(isText);
  return steps.length > 0 ? `已核对当前模板的组件。生成前请${steps.join('并')}。` : '已核对当前模板的组件。';
}

export async function inspectModelExecutionTemplates(
  bridge: LocalBackend,
  { capabilityProfile, executionProfile, defaultLoras }: ModelProduct,
  catalogue: JsonObject,
  invocation?: ModelInvocation,
): Promise<{ issues: TemplateIssue[]; templateOnly: boolean }> {
  const { workflowDetail } = bridge;
  const inspected = new Set<string>();
  const issues: TemplateIssue[] = [];
  // Goes through all modes of the profile, each with the invocation's parameters, and not just the
  // mode that the invocation names.
  for (const mode of capabilityProfile.modes) {
    const parameters = (invocation?.parameters ?? {}) as never;
    const selection = { modeId: mode.id, parameters };
    const { binding } =
      selectModelProductInspectionTemplate(executionProfile, capabilityProfile, selection) ?? {};
    const key = JSON.stringify(binding);
    // Modes without a usable binding are skipped, and modes with equal bindings share one
    // inspection.
    if (!binding || !isText(binding.workflowId) || inspected.has(key)) continue;
    inspected.add(key);
    const workflow = objectOf(await workflowDetail({ id: binding.workflowId, includeGraph: true }));
    // A binding that carries a digest is valid only for that very template; its node ids could
    // point elsewhere in a changed one.
    if (binding.sourceSha256 && binding.sourceSha256 !== workflow.source_sha256) {
      throw refuse('模型执行模板已变化，请刷新后再检查。');
    }
    if (!isObject(workflow.graph)) throw refuse('模型执行模板暂不可用。');
    const hasLoras = (mode.defaultLoras ?? defaultLoras).length > 0;
    // The graph is cloned because templateIssues writes literals into it and may take the LoRA
    // slot out.
    issues.push(
      ...templateIssues(structuredClone(workflow.graph) as ComfyPromptGraph, binding, catalogue, hasLoras),
    );
  }
  // Without this, a product with nothing to inspect would return no issues and pass as ready.
  if (inspected.size === 0) throw refuse('这个模型尚未连接可检查的执行模板。');
  return { issues, templateOnly: invocation !== undefined };
}

/** What a run fills in can't be wrong before it. */
function templateIssues(
  graph: ComfyPromptGraph,
  binding: JsonObject,
  catalogue: JsonObject,
  hasLoras: boolean,
): TemplateIssue[] {
  const keyOf = ({ node_id, parameter }: JsonObject) => JSON.stringify([node_id, parameter]);
  // Literals go in before the inspection, so the values judged are those of the binding and not
  // the ones left in the template. Nodes that the graph lacks are passed over.
  for (const { node_id, parameter, value } of listOf(binding.literalBindings).map(objectOf)) {
    const inputs = graph[String(node_id)]?.inputs;
    if (inputs) inputs[String(parameter)] = value;
  }
  const bound = [...listOf(binding.artifactBindings), ...listOf(binding.sourceBindings)].map(objectOf);
  const slot = objectOf(binding.loraSlot);
  // With default LoRAs the run will fill the slot's file, so it counts as bound. Without them the
  // slot is removed, or its file would be judged although no run uses it.
  if (graph[String(slot.node_id)]) {
    if (hasLoras) bound.push({ node_id: slot.node_id, parameter: slot.fileParameter });
    else removeComfyModelProductLoraSlot(graph, slot as never);
  }
  const { sourceBindings } = compileRepeatedInputBlocks(graph, binding.repeatedInputBlocks);
  const filled = new Set([...bound, ...sourceBindings.map(objectOf)].map(keyOf));
  // Only an unavailable choice is forgiven, and only where the run puts its own value. A missing
  // node type is reported even for a parameter that gets filled.
  return inspectPromptInputs(graph, catalogue as never)
    .filter((issue) => issue.code !== 'choice_unavailable' || !filled.has(keyOf({ ...issue })))
    .map((issue) => {
      // Adds the class from the graph where the issue has none, so that nameOf can show more than
      // a node id.
      const class_type = issue.class_type ?? graph[String(issue.node_id)]?.class_type;
      return { ...issue, ...(class_type && { class_type }) };
    });
}
