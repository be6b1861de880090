/*
 * Turns a request into the very graph that will be submitted, and says what is wrong with it. What can be told without a
 * running ComfyUI is told by the static preflight.
 */

import type { IntegerConstraint } from '../../../config/contracts/comfy/comfy-dimension-constraints.ts';
import {
  type ComfyInputIssue,
  comfyInputChoices,
  inspectIntegerInputs,
  inspectPromptInputs,
  type NodeCatalogue,
  readNumberTexts,
  type StagedInputValue,
} from '../../../config/contracts/comfy/comfy-input-constraints.ts';
import type {
  ComfyInputValue,
  RunEndpoint,
  SourceReference,
  UnusedSourceReference,
} from '../../../config/contracts/comfy/comfy-run.ts';
import type { WorkflowRule } from '../../../config/contracts/comfy/frozen-manifest.ts';
import { inspectNimbraDialogueOutputs } from '../../../config/contracts/comfy/nimbra-dialogue-output-contract.ts';
import type {
  CompiledRequest,
  RuntimeModelBinding,
} from '../../../config/contracts/comfy/product-execution.ts';
import { type ComfyPromptGraph, isComfyConnection } from '../../../config/contracts/comfy/prompt-graph.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import { projectIdFrom } from '../../../config/contracts/identifiers.ts';
import {
  clone,
  isNonEmptyText,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { staticModelPresent } from '../../comfy/model-file-presence.ts';
import { namesOwnModelFolders } from '../../comfy/model-paths.ts';
import { readNodeDefinitions } from '../../comfy/node-definitions.ts';
import { sha256 } from '../../files/catalog-files.ts';
import { FILE_INPUTS } from '../../models/packages/package-route.ts';
import {
  type AudioOutputOptions,
  comfyAudioOutputOptions,
  projectAudioGenerationRecipe,
  type SoundEffectModel,
} from './audio-output-options.ts';
import { type CodeAgreementCollaborators, createCodeAgreement } from './code-agreement.ts';
import { compileNativeCanvasGraph, requireDraftPrompt, resolveLiveModelChoices } from './draft-prompt.ts';
import type { createConnectedInputs } from './inputs/connected-inputs.ts';
import { selectedReferenceAudio } from './inputs/reference-audio.ts';
import {
  type StagedInput,
  type StageSource,
  type StagingCollaborators,
  stageSelectedSource,
} from './inputs/source-staging.ts';
import { chooseModelFiles, drawOtherSeeds, drawSeed, namingMissingFile } from './open-values.ts';
import type { AudioPreparation, createAudioSource } from './outputs/audio-source.ts';
import type { Marked } from './ran-here.ts';
import type { RunEndpoints } from './run-endpoints.ts';
import type { ComfyRunRepository } from './run-repository.ts';
import type { FrozenPolicyPort, RunWorkflow, WorkflowCatalogPort } from './run-workflow.ts';

export interface PreparedComfyRun {
  projectId: string;
  detail: RunWorkflow;
  prompt: ComfyPromptGraph;
  /**
   * While this holds anything, agreedTo is empty, because nobody has been asked to read the graph.
   */
  issues: ComfyInputIssue[];
  /**
   * A model that is not available is only told here and adds no issue by itself, unlike in
   * inspectStatically.
   */
  modelStatus: { name: string; available: boolean }[];
  runtimeModelBindings: RuntimeModelBinding[];
  snapshotSha256: string;
  /** What of it its user needn't read again once it has run. */
  agreedTo: readonly Marked[];
  sourceReferences: SourceReference[];
  unusedSourceReferences: readonly UnusedSourceReference[];
  /** How a sound is written back, and by what it was made. */
  audio: AudioPreparation & AudioOutputOptions;
}

export interface PreparationCollaborators {
  projectRepository: StagingCollaborators['projectRepository'] &
    CodeAgreementCollaborators['projectRepository'];
  workflowCatalog: WorkflowCatalogPort;
  endpoints: Pick<RunEndpoints, 'json'>;
  frozenPolicy: FrozenPolicyPort;
  stageSource: StageSource;
  connectedInputs: ReturnType<typeof createConnectedInputs>;
  /**
   * Gives an empty text where the folder isn't known.
   */
  resolveStoredManagedRoot(request?: CompiledRequest): Promise<string>;
  /** Compiles a model product into a graph. */
  productExecutionService?: {
    preparePayload(request: JsonObject, options?: { materializeSeeds?: boolean }): Promise<CompiledRequest>;
  };
  audioSource: Pick<ReturnType<typeof createAudioSource>, 'prepare'>;
  /**
   * Asked only for a real run whose seeds may vary.
   */
  runRepository: Pick<ComfyRunRepository, 'isRepeated'>;
  soundEffectModel?: () => SoundEffectModel | undefined;
  /** In all folders that the user has named, of which ComfyUI is told when it starts. */
  readModelFiles?(): Promise<readonly { filePath?: unknown }[]>;
}

/**
 * Counts typed values and uploaded ones together: 48 typed and 3 from cards make 51 and are
 * refused.
 */
const MAX_VALUES = 50;
/**
 * Each such node needs a width and a height among the input values, so 25 of them take up the 50
 * of MAX_VALUES.
 */
const MAX_INHERITED = 25;
/**
 * Asks for at least one sign before the ending and ignores case: Ink.CKPT fits, .ckpt alone
 * doesn't.
 */
const MODEL_FILE = /^.+\.(?:safetensors|ckpt|gguf|pth|onnx)$/i;

/**
 * Depends on the order of keys: the same inputs written in another order give another digest.
 */
const digestOf = (prompt: ComfyPromptGraph): string => sha256(JSON.stringify(prompt));

/**
 * Works on a copy, so the stored graph stays as it was and can still be compared with. A value may
 * only replace an input that the node already has; it adds neither nodes nor inputs, and the first
 * one that doesn't fit ends it all with an error.
 */
export function applyInputValues(graph: ComfyPromptGraph, values: unknown): ComfyPromptGraph {
  const prompt = clone(graph);
  if (values === undefined) return prompt;
  if (!Array.isArray(values) || values.length > MAX_VALUES) throw new Error('comfy_input_values_invalid');
  for (const given of values) {
    const { node_id, parameter, value } = objectOf(given);
    // Own keys only: an id such as 'constructor' would otherwise find something that is no node.
    const node = typeof node_id === 'string' && Object.hasOwn(prompt, node_id) ? prompt[node_id] : undefined;
    if (!node || typeof parameter !== 'string' || !Object.hasOwn(node.inputs, parameter)) {
      throw new Error('comfy_input_value_target_invalid');
    }
    // Replacing a link would cut off the nodes behind it. Of two plain values for one input the
    // later wins, as each is checked against the copy as it stands by then.
    if (isComfyConnection(node.inputs[parameter]))
      throw new Error('comfy_connected_input_override_forbidden');
    // Copied, so that a later change to the graph doesn't reach into the request.
    node.inputs[parameter] = value === undefined ? undefined : structuredClone(value);
  }
  return prompt;
}

export function createRunPreparation(collaborators: PreparationCollaborators) {
  const { workflowCatalog, endpoints, frozenPolicy, projectRepository } = collaborators;
  // Made once and shared by all calls of prepare; the static check doesn't ask for agreement.
  const requireAgreement = createCodeAgreement(collaborators);

  async function compileProduct(
    value: JsonObject,
    options?: { materializeSeeds: boolean },
  ): Promise<CompiledRequest> {
    // Later steps take the model files and the review to check against from this field. It has to
    // come from the service, so a request that brings its own is refused.
    if (value.productExecution !== undefined) throw new Error('MODEL_EXECUTION_RECEIPT_OVERRIDE_FORBIDDEN');
    // Without a selected product the request goes on unchanged, as the same object.
    if (!value.productSelection) return value as CompiledRequest;
    const { productExecutionService: service } = collaborators;
    if (!service) throw new Error('MODEL_EXECUTION_AUTHORITY_UNAVAILABLE');
    return service.preparePayload(value, options);
  }

  // Gives undefined for a workflow without a frozen rule. prepare takes that, for anything but a
  // native node, as the sign of a user's own workflow.
  const ruleOf = (id: string): WorkflowRule | undefined => {
    const { workflows } = frozenPolicy.manifest;
    return Object.hasOwn(workflows, id) ? workflows[id] : undefined;
  };

  // Reads the whole catalogue. prepare does so at once for a native node and otherwise only if a
  // model isn't found among the nodes it has read.
  const readAllNodes = (endpoint: RunEndpoint): Promise<NodeCatalogue> =>
    endpoints.json(endpoint, '/object_info');

  /** Of all nodes that the workflow has or may have to have, as it is stored and as it is to run. */
  const readNodesOf = (
    endpoint: RunEndpoint,
    { detail, graph }: { detail: RunWorkflow; graph: ComfyPromptGraph },
  ): Promise<NodeCatalogue> => {
    const graphs = [graph, objectOf(detail.graph) as ComfyPromptGraph];
    const types = graphs.flatMap((each) => Object.values(each).map((node) => textOf(node.class_type)));
    const required = ruleOf(detail.id)?.requiredNodeTypes ?? [];
    return readNodeDefinitions((path) => endpoints.json(endpoint, path), [...types, ...required]);
  };

  async function nativeWorkflow(request: JsonObject, projectId: string, schema: NodeCatalogue) {
    const type = textOf(request.nativeNodeClass);
    // A type that the catalogue doesn't know has no output_node either, so it fails the next line
    // with the same error.
    const definition = objectOf(Object.hasOwn(schema, type) ? schema[type] : undefined);
    if (definition.output_node !== true) throw new Error('comfy_native_node_not_independent');
    const graph =
      request.nativeCanvasGraph === true
        ? await graphOfCanvas(request, projectId, type, schema)
        : requireDraftPrompt(request.workflowGraph);
    const nodes = Object.values(graph);
    const isAlone = nodes.length === 1 && nodes[0]?.class_type === type;
    if (request.nativeCanvasGraph !== true && !isAlone) throw new Error('comfy_native_node_graph_invalid');
    // Stands in for an entry of the workflow catalogue, so that the rest of prepare needs no
    // second path. The hash covers the type and its definition but not the inputs: it stays the
    // same while somebody edits the card and changes when ComfyUI describes the node differently.
    const detail: RunWorkflow = {
      id: `native:${type}`,
      title: textOf(definition.display_name) || type,
      source_sha256: sha256(JSON.stringify({ nativeClass: type, definition })),
      models: [],
      format: 'api',
      executable: true,
      agent_enabled: true,
      graph,
    };
    return { detail, graph };
  }

  async function graphOfCanvas(request: JsonObject, projectId: string, type: string, schema: NodeCatalogue) {
    const { sourceNodeId, canvasId } = request;
    const others = ['workflowGraph', 'inputValues', 'sourceBindings', 'sourceAssetId', 'productExecution'];
    // The graph is to come from the stored canvas alone. Any of these fields, even with null,
    // would be a second source for it.
    const isAlone = others.every((name) => request[name] === undefined);
    if (!isNonEmptyText(sourceNodeId) || !isNonEmptyText(canvasId) || !isAlone) {
      throw new Error('comfy_native_canvas_request_invalid');
    }
    const { document } = await projectRepository.openProject(projectId, { canvasId });
    return requireDraftPrompt(compileNativeCanvasGraph(document, sourceNodeId, type, schema));
  }

  async function storedWorkflow(request: JsonObject) {
    const detail = await workflowCatalog.detail({ id: textOf(request.workflowId), includeGraph: true });
    if (detail.agent_enabled !== true) throw new Error('workflow_agent_disabled');
    if (detail.format !== 'api' || detail.executable !== true) {
      throw new Error('workflow_executable_snapshot_required');
    }
    // A draft takes the place of the graph but leaves detail.graph as it is stored. Both are
    // needed later: leftovers are told by comparing with the stored one.
    const graph =
      request.workflowGraph === undefined
        ? (detail.graph as ComfyPromptGraph)
        : requireDraftPrompt(request.workflowGraph);
    return { detail, graph };
  }

  // A product is checked as it was compiled, before input values, against the review in its
  // snapshot. A stored workflow is checked with its values, models and seed in place, so this must
  // come after they are settled. A native node has no frozen counterpart to compare with.
  function verify(
    { productExecution, nativeNodeClass }: CompiledRequest,
    detail: RunWorkflow,
    schema: JsonObject,
    graph: unknown,
    prompt: unknown,
  ) {
    if (nativeNodeClass) return;
    if (productExecution) {
      frozenPolicy.verifyCompiledWorkflow(detail, schema, graph, productExecution.snapshot.templateReview);
    } else frozenPolicy.verifyWorkflow(detail, schema, prompt);
  }

  async function knownModelNames(): Promise<Set<string>> {
    // Without the collaborator, or if it fails, no names are known. The check goes on, and a model
    // may then be reported as missing.
    const files = (await collaborators.readModelFiles?.().catch(() => undefined)) ?? [];
    return new Set(files.map(({ filePath }) => fileNameOf(textOf(filePath))));
  }

  return Object.freeze({
    compileProduct,

    // Each step needs the one before: the graph, its nodes, the uploads, the values, the models
    // and seeds, then the checks, the agreement and the repeated run. Without a runId the same
    // path is taken, uploads included, but no seed is drawn.
    async prepare(
      request: CompiledRequest,
      endpoint: RunEndpoint,
      runId?: string,
    ): Promise<PreparedComfyRun> {
      const projectId = projectIdFrom(request);
      const audio = await collaborators.audioSource.prepare(request, projectId, runId);
      // For a native node the catalogue comes first, since its definition decides whether the node
      // may run alone. In the other case the workflow comes first, since it says which nodes to
      // read.
      const allNodes = request.nativeNodeClass ? await readAllNodes(endpoint) : undefined;
      const workflow = allNodes
        ? await nativeWorkflow(request, projectId, allNodes)
        : await storedWorkflow(request);
      const { detail, graph } = workflow;
      const schema = allNodes ?? (await readNodesOf(endpoint, workflow));
      const voice = await selectedReferenceAudio(collaborators, request, projectId, detail, graph, schema);
      const selected = await stageSelectedSource(
        collaborators.stageSource,
        endpoint,
        request,
        projectId,
        graph,
      );
      const connected = await collaborators.connectedInputs(request, projectId, endpoint, graph, schema);
      // The order sets who wins at the same input: a typed value gives way to the selected source,
      // and that to a linked card.
      const uploads = [...(selected ? [selected] : []), ...connected.values];
      // Only a missing field means no values; null is refused.
      const given = request.inputValues === undefined ? [] : request.inputValues;
      if (!Array.isArray(given)) throw new Error('comfy_input_values_invalid');
      const prompt = applyInputValues(graph, [...given, ...uploads]);
      // Changes the prompt in place, so it has to come before the checks and the digest.
      readNumberTexts(prompt, schema);

      const { snapshot, modelFiles = [] } = request.productExecution ?? {};
      // A name that has a binding counts as available below, whether or not a node offers it in
      // that spelling.
      const runtimeModelBindings = [
        ...resolveLiveModelChoices(prompt, schema, modelFiles, snapshot),
        ...chooseModelFiles(prompt, schema),
      ];
      // Has to come before the digest is taken: a seed of 0 has become a number by then, so two
      // such runs differ and the second isn't taken for a repetition.
      if (runId && !request.productExecution && !request.nativeNodeClass) drawSeed(prompt, ruleOf(detail.id));
      // Has to come before the checks, which would otherwise report the size that is corrected
      // here.
      if (selected) fitInheritedSize(request, prompt, schema);
      verify(request, detail, schema as JsonObject, graph, prompt);

      const recipe = projectAudioGenerationRecipe(audio.audioGenerationRecipe, voice, prompt);
      // The node definitions were read before these files were uploaded, so their lists of choices
      // may lack them. inspectPromptInputs is therefore told of them separately.
      const staged = uploads.filter((value) => 'sourceReference' in value) as StagedInputValue[];
      // The files of a compiled product take precedence over the models that the catalogue has
      // noted for the workflow.
      const names = modelFiles.length > 0 ? modelFiles : (detail.models ?? []);
      const isOwn = !request.nativeNodeClass && !ruleOf(detail.id);
      // Leftovers are forgiven only in a user's own workflow. With a rule, or in a native node,
      // the same input stays an issue.
      const issues = [
        ...inspectPromptInputs(prompt, schema, staged)
          .filter((issue) => !(isOwn && isLeftOver(issue, detail.graph)))
          .map(namingMissingFile),
        ...inspectNimbraDialogueOutputs(prompt, schema),
      ];
      // Where the uploaded files lie, the server has said. The texts of cards are run as they stand there.
      const files = uploads.filter(({ sourceReference: from }) => from !== undefined && from.kind !== 'text');
      // Makes another copy, so prompt keeps the real names. With a card's 'import os' at `code`
      // and an uploaded fox.png at `path`, the agreement sees the first as it is and null for the
      // second.
      const asked = applyInputValues(
        prompt,
        files.map((file) => ({ ...file, value: null })),
      );
      const toRead = {
        projectId,
        request,
        workflow: detail,
        prompt: asked,
        schema,
        runs: runId !== undefined,
      };
      // What can't run anyway, nobody has to read.
      const agreedTo = issues.length > 0 ? [] : await requireAgreement(toRead);

      // A graph that somebody has before his eyes runs as he sees it.
      const mayVary = isOwn && !request.productExecution && request.workflowGraph === undefined;
      // With issues left nothing will be submitted, so no other seed is needed. The digest is
      // taken before the draw, which is why the same stored graph is recognised each time. `given`
      // goes along so that chosen seeds stay.
      if (runId && mayVary && issues.length === 0) {
        const isRepeated = await collaborators.runRepository.isRepeated(projectId, digestOf(prompt));
        if (isRepeated) drawOtherSeeds(prompt, schema, given as ComfyInputValue[]);
      }
      // Looks for the name as it stands and then without its folders: sdxl/base.ckpt is found
      // where base.ckpt is offered, but not the other way round. Case counts here, unlike in
      // fileNameOf.
      const isAvailable = (choices: ReadonlySet<string>) => (name: string) =>
        runtimeModelBindings.some(({ configuredName }) => configuredName === name) ||
        choices.has(name) ||
        choices.has(name.split(/[\\/]/).at(-1) ?? '');
      let isThere = isAvailable(availableChoices(schema));
      // The second, larger reading is spared when all names are found or there are none. For a
      // native node the whole catalogue has been searched already.
      if (!(allNodes || names.every(isThere))) {
        // Another node may offer it.
        isThere = isAvailable(availableChoices(await readAllNodes(endpoint)));
      }
      // The digest given back is that of the final prompt. After other seeds were drawn it differs
      // from the one that isRepeated was asked about.
      return {
        projectId,
        detail,
        prompt,
        issues,
        modelStatus: names.map((name) => ({ name, available: isThere(name) })),
        runtimeModelBindings,
        snapshotSha256: digestOf(prompt),
        agreedTo,
        sourceReferences: sourceReferences(request, selected, connected.values),
        unusedSourceReferences: connected.unusedSourceReferences,
        audio: {
          ...audio,
          ...(recipe && { audioGenerationRecipe: recipe }),
          ...comfyAudioOutputOptions(request, detail, voice, prompt, collaborators.soundEffectModel?.()),
        },
      };
    },

    /** Reads files only. */
    async inspectStatically(request: CompiledRequest) {
      // Collects what storedWorkflow throws for, so that a user sees several obstacles at once.
      const issues: ComfyInputIssue[] = [];
      const detail = await workflowCatalog.detail({ id: textOf(request.workflowId), includeGraph: true });
      if (detail.agent_enabled !== true) issues.push({ code: 'workflow_agent_disabled' });
      if (detail.format !== 'api' || detail.executable !== true) {
        issues.push({ code: 'workflow_executable_snapshot_required' });
      }
      // A workflow in another format counts as empty here: the rest of the check still runs and
      // finds no nodes.
      let graph = objectOf(detail.format === 'api' ? detail.graph : {}) as ComfyPromptGraph;
      if (request.workflowGraph !== undefined) {
        try {
          graph = requireDraftPrompt(request.workflowGraph);
        } catch (error) {
          issues.push({ code: failureOf(error).code || 'comfy_draft_prompt_invalid' });
          // Goes on with an empty graph, so that the broken draft is reported along with the rest
          // instead of ending the check.
          graph = {};
        }
      }
      const nodeClasses = [...new Set(Object.values(graph).map(({ class_type }) => class_type))];
      const { snapshot, modelFiles = [] } = request.productExecution ?? {};
      const rule = ruleOf(detail.id);
      // A rule of the manifest goes before the review that came with the product. If there is
      // neither, as with a user's own workflow, that is an issue of its own here.
      const review = rule ?? snapshot?.templateReview;
      if (!review) issues.push({ code: 'comfy_workflow_not_frozen' });
      const { schema, missing } = reviewedSchema(graph, review?.integerInputConstraints ?? {});
      const prompt = applyInputValues(graph, request.inputValues);
      readNumberTexts(prompt, schema);
      issues.push(...missing, ...inspectIntegerInputs(prompt, schema));

      const managedRoot = await collaborators.resolveStoredManagedRoot(request);
      const names = modelFiles.length > 0 ? modelFiles : modelsOf(prompt);
      // The results keep the order of the names, on which found[index] below relies.
      const found = await Promise.all(names.map((name) => staticModelPresent(managedRoot, name, snapshot)));
      // For the files of a product only the managed folder counts, so the user's other folders
      // aren't searched even if one is missing. For other workflows they are searched as soon as
      // one name isn't found.
      const isSure = modelFiles.length > 0 || found.every(Boolean);
      const elsewhere = isSure ? new Set() : await knownModelNames();
      // If the user has named folders to ComfyUI himself, nothing here can say that a file is
      // missing, so all names then count as available.
      const mayBeElsewhere = !isSure && managedRoot !== '' && namesOwnModelFolders(managedRoot);
      const modelStatus = names.map((name, index) => ({
        name,
        available: found[index] || mayBeElsewhere || elsewhere.has(fileNameOf(name)),
      }));
      for (const { name, available } of modelStatus) {
        if (!available) issues.push({ code: 'model_file_missing', model: name });
      }
      // A product needs every node it was compiled with. Otherwise the rule names the required
      // ones, and a workflow without a rule has none.
      return {
        workflowId: detail.id,
        sourceSha256: detail.source_sha256,
        nodeClasses,
        requiredNodeTypes: request.productExecution ? nodeClasses : (rule?.requiredNodeTypes ?? []),
        modelStatus,
        issues,
        liveSchemaChecked: false,
        managedRootKnown: managedRoot !== '',
      };
    },
  });
}

/** Of the usual loaders: other nodes keep their files where they like, and may fetch them only when they run. */
function modelsOf(prompt: ComfyPromptGraph): string[] {
  // A type that isn't listed gives nothing, even if one of its inputs looks like a model file.
  const values = Object.values(prompt).flatMap(({ class_type: type, inputs }) =>
    Object.hasOwn(FILE_INPUTS, type) ? FILE_INPUTS[type]!.map((name) => inputs[name]) : [],
  );
  // A model that two nodes load is looked for, and reported, once.
  return [...new Set(values.map(textOf).filter((value) => MODEL_FILE.test(value)))];
}

/**
 * Takes both kinds of slashes, so D:\sd\Ink.ckpt and loras/ink.ckpt give the same ink.ckpt. A path
 * that ends in a slash gives an empty text.
 */
const fileNameOf = (path: string): string => path.split(/[\\/]/).at(-1)?.toLowerCase() ?? '';

/**
 * ComfyUI saves more with a node than the node declares, and passes over it when it runs. The workflow of a product holds
 * besides what only newer ones ask for.
 */
const isLeftOver = ({ code, node_id = '', parameter = '' }: ComfyInputIssue, saved: unknown): boolean =>
  code === 'input_not_supported' &&
  Object.hasOwn(objectOf(objectOf(objectOf(saved)[node_id]).inputs), parameter);

/** Every text that any required input offers. */
function availableChoices(schema: NodeCatalogue): Set<string> {
  // Optional inputs aren't searched, and a field without choices adds nothing.
  return new Set(
    Object.values(schema)
      .flatMap((definition) => Object.values(objectOf(objectOf(objectOf(definition).input).required)))
      .flatMap((field) => comfyInputChoices(field) ?? [])
      .filter(isNonEmptyText),
  );
}

/** A picture that is drawn anew keeps its size as nearly as the model can. */
function fitInheritedSize(request: JsonObject, prompt: ComfyPromptGraph, schema: NodeCatalogue): void {
  // Changes nothing unless all conditions hold; the size then stays as given and is left to the
  // checks.
  const ids = listOf(request.inheritedImageSizeNodeIds);
  const isRedraw =
    request.mediaActionId === 'image.redraw' && !request.productExecution && !request.nativeNodeClass;
  if (!isRedraw || ids.length < 1 || ids.length > MAX_INHERITED || !ids.every(isNonEmptyText)) return;
  const values = listOf(request.inputValues).map(objectOf);
  // Both numbers must have come with this request. A size that is merely stored in the workflow
  // isn't touched.
  const isSized = (id: string) =>
    ['width', 'height'].every((name) =>
      values.some((value) => value.node_id === id && value.parameter === name),
    );
  if (!ids.every((id) => isSized(id) && Object.hasOwn(prompt, id))) return;
  // These are the nodes of the prompt themselves, not copies, which is how the last line reaches
  // the graph.
  const nodes = Object.fromEntries(ids.map((id) => [id, prompt[id]!]));
  const sizes = new Set(
    Object.values(nodes).map(({ inputs }) => JSON.stringify([inputs.width, inputs.height])),
  );
  // One common size is needed, since one correction is written to all of them. Two nodes of 1024
  // by 768 pass, 1024 by 768 beside 512 by 512 doesn't.
  if (sizes.size !== 1) return;
  // Tries a size on copies, so a suggestion that fails leaves no trace in the prompt.
  const resized = (size: object) =>
    Object.fromEntries(
      Object.entries(nodes).map(([id, node]) => [id, { ...node, inputs: { ...node.inputs, ...size } }]),
    );
  // A suggestion made for one node may break the limits of another. The first that leaves no issue
  // in any of the nodes is taken; if there is none, the size stays.
  const fitting = inspectIntegerInputs(nodes, schema)
    .map(({ suggestedDimensions }) => suggestedDimensions)
    .find((size) => size && inspectIntegerInputs(resized(size), schema).length === 0);
  if (fitting) for (const { inputs } of Object.values(nodes)) Object.assign(inputs, fitting);
}

function sourceReferences(
  request: JsonObject,
  selected: StagedInput | undefined,
  connected: (ComfyInputValue & { sourceReference?: SourceReference })[],
): SourceReference[] {
  // The selected source always comes first in the list, and names the card it came from only if
  // the request does.
  const own = selected && {
    ...selected.sourceReference,
    role: 'reference',
    selection: 'user-reference',
    ...(isNonEmptyText(request.sourceNodeId) && { sourceNodeId: request.sourceNodeId }),
  };
  // Values without a source are left out. A reference counts as chosen by the user if it comes
  // from the card that the request names, otherwise as the effect of a link.
  const others = connected
    .map(({ sourceReference }) => sourceReference)
    .filter((reference) => reference !== undefined)
    .map((reference) => ({
      ...reference,
      selection: reference.sourceNodeId === request.sourceNodeId ? 'user-reference' : 'graph-edge',
    }));
  return own ? [own, ...others] : others;
}

/** As much of ComfyUI's catalogue as the reviewed limits tell. */
function reviewedSchema(graph: ComfyPromptGraph, constraints: Record<string, IntegerConstraint>) {
  const schema: Record<string, { input: { required: Record<string, unknown> } }> = {};
  const missing: ComfyInputIssue[] = [];
  for (const [place, limits] of Object.entries(constraints)) {
    // Splits at the first dot, so the name of an input may hold dots itself: 7.size.width is the
    // input size.width of node 7.
    const dot = place.indexOf('.');
    const [node_id, parameter] = [place.slice(0, dot), place.slice(dot + 1)];
    const type = graph[node_id]?.class_type;
    // The limit has lost its node, for instance because a draft left it out. That is reported, and
    // the other limits are still applied.
    if (type === undefined) {
      missing.push({ code: 'comfy_input_constraint_target_missing', node_id, parameter });
      continue;
    }
    // Limits are filed by type, as in ComfyUI's own catalogue. A second node of the same type adds
    // to the entry, and for the same input its limits replace the earlier ones.
    schema[type] ??= { input: { required: {} } };
    schema[type].input.required[parameter] = ['INT', limits];
  }
  return { schema, missing };
}
