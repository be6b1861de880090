// Who may have ComfyUI run which code. What its user has written into a workflow or has run on this computer may come from
// everybody. The rest, whoever sits before the computer reads first, where others may have written it; a phone and an agent can't
// have it done: whoever holds the phone, or writes what the agent reads, would otherwise have all that ComfyUI can do here.
import type { NodeCatalogue } from '../../../config/contracts/comfy/comfy-input-constraints.ts';
import { CANVAS_REQUEST } from '../../../config/contracts/comfy/comfy-run.ts';
import type { CompiledRequest } from '../../../config/contracts/comfy/product-execution.ts';
import type { ComfyPromptGraph } from '../../../config/contracts/comfy/prompt-graph.ts';
import {
  isCalculation,
  isCodeInput,
  isRepositoryInput,
} from '../../../config/contracts/comfy/running-inputs.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { importedWorkflows } from '../../comfy/imported-workflows.ts';
import { codeIn, nameOfInput, type RunCode, wasRunHere } from './run-code.ts';
import type { RunWorkflow } from './run-workflow.ts';

export interface CodeAgreementCollaborators {
  projectRepository: { hasOtherWriters(projectId: string): Promise<boolean> };
}

export interface CodeToAgree {
  projectId: string;
  request: CompiledRequest;
  workflow: RunWorkflow;
  code: readonly RunCode[];
  schema: NodeCatalogue;
  /** Whoever only asks whether it would run needn't have read it. */
  runs: boolean;
}

export function createCodeAgreement({ projectRepository }: CodeAgreementCollaborators) {
  return async ({ projectId, request, workflow, code, schema, runs }: CodeToAgree): Promise<void> => {
    const others = code.filter((each) => !wasRunHere(each));
    if (others.length === 0) return;
    const { forPhone } = request;
    const written = request.nativeNodeClass
      ? []
      : codeIn(objectOf(workflow.graph) as ComfyPromptGraph, schema);
    const isWritten = ({ digest }: RunCode) => written.some((own) => own.digest === digest);
    // Others may have linked the nodes of any other graph.
    const isOwnGraph = !request.nativeNodeClass && request.workflowGraph === undefined;
    const unknown = others.filter((each) => !isWritten(each) && !(isOwnGraph && each.isNamedByNodes));
    const imported = importedWorkflows.has(textOf(workflow.source_sha256))
      ? others.filter((each) => mayHarm(each, schema))
      : [];
    const [first] = [...unknown, ...imported];
    const agentRequestId = textOf(request.agentRequestId);
    const isByAgent = agentRequestId !== '' && !agentRequestId.startsWith(CANVAS_REQUEST);
    if (first && (forPhone || isByAgent)) {
      const { node, input } = first;
      throw failure(forPhone ? 'comfy_code_from_phone' : 'comfy_code_by_agent', { node, input });
    }
    if (!runs) return;

    const read = listOf(request.readCode);
    const isUnread = ({ digest }: RunCode) => !read.includes(digest);
    const perhaps = unknown.filter(isUnread);
    const isOfOthers = perhaps.length > 0 && (await projectRepository.hasOtherWriters(projectId));
    const unread = [...imported.filter(isUnread), ...(isOfOthers ? perhaps : [])];
    if (!unread[0]) return;
    const { node, input, digest, text } = unread[0];
    throw failure('comfy_code_unread', { node, input, digest, code: text });
  };
}

/** Of a workflow that came as a file. Most nodes with such inputs only calculate, or keep to the folders of ComfyUI. */
function mayHarm({ node, input, text, leadsAway }: RunCode, schema: NodeCatalogue): boolean {
  if (leadsAway) return true;
  const name = nameOfInput(schema, node, input);
  const writesOrSends = objectOf(schema[node]).output_node === true;
  return (
    isCodeInput(name) ||
    isRepositoryInput(input) ||
    (isCalculation(input) && DOES_MORE.test(text.normalize('NFKC'))) ||
    (writesOrSends && LEADS_OUT.test(text))
  );
}

/** Some have Python work it out, where a few such names lead to all that it can do. */
const DOES_MORE = /__|\.\s*[a-z]{1,2}_|\b(?:import|eval|exec|open|compile|getattr|globals|vars)\b/i;

/** Addresses, and places elsewhere on this computer. */
const LEADS_OUT = /^[^\S\r\n]*(?:[a-z][a-z\d+.-]*:|[\\/~])|(?:^|[\\/])\.\.(?:[\\/]|$)/im;
