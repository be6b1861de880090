// Who may have ComfyUI run what. What its user has written into a workflow or has run on this computer may come from everybody.
// The rest, whoever sits before the computer reads first, where others may have written it; a phone and an agent can't have it
// done: whoever holds the phone, or writes what the agent reads, would otherwise have all that ComfyUI can do here.
import { hash } from 'node:crypto';
import type { NodeCatalogue } from '../../../config/contracts/comfy/comfy-input-constraints.ts';
import { CANVAS_REQUEST } from '../../../config/contracts/comfy/comfy-run.ts';
import type { CompiledRequest } from '../../../config/contracts/comfy/product-execution.ts';
import type { ComfyPromptGraph } from '../../../config/contracts/comfy/prompt-graph.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { importedWorkflows } from '../../comfy/imported-workflows.ts';
import { loadedFilesIn, packKindsIn, packNodesIn, packTextsIn, tellPackNodes } from './pack-nodes.ts';
import { type Marked, wasRunHere } from './ran-here.ts';
import { codeIn } from './run-code.ts';
import type { RunWorkflow } from './run-workflow.ts';

export interface CodeAgreementCollaborators {
  projectRepository: {
    hasOtherWriters(projectId: string, asked?: { besideAgents?: boolean }): Promise<boolean>;
    holdsWordsOfOthers(projectId: string): Promise<boolean>;
  };
}

export interface PromptToAgree {
  projectId: string;
  request: CompiledRequest;
  workflow: RunWorkflow;
  prompt: ComfyPromptGraph;
  schema: NodeCatalogue;
  /** Whoever only asks whether it would run needn't have read it. */
  runs: boolean;
}

const MOST_TEXTS = 20;
const markOf = ({ digest }: Marked): string => digest;

export function createCodeAgreement({ projectRepository }: CodeAgreementCollaborators) {
  /** Answers what its user has agreed to once it runs. */
  return async (asked: PromptToAgree): Promise<readonly Marked[]> => {
    const { projectId, request, workflow, prompt, schema, runs } = asked;
    const { forPhone } = request;
    const agentRequestId = textOf(request.agentRequestId);
    const isByAgent = agentRequestId !== '' && !agentRequestId.startsWith(CANVAS_REQUEST);
    const mayAsk = !forPhone && !isByAgent;
    const read = listOf(request.readCode);
    const isRead = ({ digest }: Marked) => read.includes(digest);

    // Of a single node there is nothing but its card.
    const stored = (request.nativeNodeClass ? {} : objectOf(workflow.graph)) as ComfyPromptGraph;
    const isImported = importedWorkflows.has(textOf(workflow.source_sha256));
    // Whoever copies a workflow of his own, or has it changed, knows what he has run.
    const nodes = packNodesIn(stored, schema);
    const loaded = isImported && !request.nativeNodeClass ? loadedFilesIn(prompt, schema) : [];
    const named = new Set(loadedFilesIn(stored, schema).map(markOf));
    // The same nodes may send another picture away.
    const kept = loaded.filter(({ digest }) => named.has(digest));
    const files = { digest: hash('sha256', JSON.stringify([...nodes, ...kept].map(markOf))) };
    const file = kept.length > 0 ? [...nodes, files] : nodes;
    const kinds = packKindsIn(prompt, schema);
    const code = codeIn(prompt, schema);

    // Others may have linked the nodes of any other graph.
    const isOwnGraph = !request.nativeNodeClass && request.workflowGraph === undefined;
    const isNewFile = isImported && !file.every(wasRunHere);
    // Whoever knows a workflow may have published it, and have another text for it in a project. Each project is asked about once.
    const fromProject = { digest: hash('sha256', JSON.stringify([projectId, workflow.source_sha256])) };
    const isGivenByOthers =
      isOwnGraph &&
      isImported &&
      !wasRunHere(fromProject) &&
      (await projectRepository.holdsWordsOfOthers(projectId));
    const isKnown = isOwnGraph && !isNewFile && !isGivenByOthers;
    const texts = isKnown ? [] : [...packTextsIn(prompt, schema), ...loaded];
    const all = [...file, ...kinds, ...texts, ...code];
    const written = [...packKindsIn(stored, schema), ...packTextsIn(stored, schema)];
    const own = new Set([...written.map(markOf), ...named]);
    const isNew = (each: Marked) => !(wasRunHere(each) || own.has(each.digest));
    const isForeignGraph = !(isOwnGraph || request.productExecution);
    const hasNewKinds = isForeignGraph && kinds.some(isNew);
    // What its user has run with his own words, somebody else's card may have do anything.
    const newTexts = isForeignGraph || isGivenByOthers ? texts.filter(isNew) : [];
    const hasNewTexts =
      newTexts.length > 0 && (isGivenByOthers || (await projectRepository.holdsWordsOfOthers(projectId)));
    // An agent asks before it makes a card of such a node.
    const besideAgents = request.nativeNodeClass !== undefined;
    if ((isNewFile || hasNewKinds || hasNewTexts) && !mayAsk)
      throw failure(forPhone ? 'comfy_nodes_from_phone' : 'comfy_nodes_by_agent');
    if (
      isNewFile ||
      hasNewTexts ||
      (hasNewKinds && (await projectRepository.hasOtherWriters(projectId, { besideAgents })))
    ) {
      // What a card says in place of the file holds for this card only.
      const graphs = isNewFile ? [prompt, stored] : [prompt];
      const text = [...loaded.flatMap(({ words }) => words()), tellPackNodes(graphs, schema)].join('\n\n');
      // Others may make something else out of the same texts.
      const marks = graphs.flatMap((graph) => packNodesIn(graph, schema));
      const told = { digest: hash('sha256', JSON.stringify([text, marks])), code: text };
      // Whoever has written the only new text needn't read it, also where several nodes get it. An address he may have typed for
      // something else.
      const leadsAway = code.some((each) => each.given === undefined && isNew(each));
      const isOnlyText = !(isNewFile || hasNewKinds || leadsAway) && newTexts.length <= MOST_TEXTS;
      const [given, ...others] = new Set(isOnlyText ? newTexts.flatMap(({ words }) => words()) : []);
      const isGiven = given !== undefined && others.length === 0;
      if (runs && !isRead(told)) {
        const source = isGivenByOthers && { source: fromProject.digest };
        throw failure('comfy_nodes_unread', { ...told, ...source, ...(isGiven && { given }) });
      }
      return isRead(fromProject) ? [...all, fromProject] : all;
    }

    const ownCode = new Set(codeIn(stored, schema).map(({ digest }) => digest));
    const unknown = code.filter(
      (each) => !(wasRunHere(each) || ownCode.has(each.digest) || (isOwnGraph && each.isNamedByNodes)),
    );
    const [first] = unknown;
    if (!first) return all;
    const { node, input } = first;
    if (!mayAsk) throw failure(forPhone ? 'comfy_code_from_phone' : 'comfy_code_by_agent', { node, input });
    if (!runs || !(await projectRepository.hasOtherWriters(projectId))) return all;
    const unread = unknown.find((each) => !isRead(each));
    if (unread) {
      const { node, input, digest, given } = unread;
      throw failure('comfy_code_unread', {
        ...{ node, input, digest, code: unread.text() },
        ...(given !== undefined && { given }),
      });
    }
    return all;
  };
}
