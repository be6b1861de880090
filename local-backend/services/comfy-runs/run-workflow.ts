// What a run on ComfyUI reads of the workflows that come with the application or belong to its user.
import type { WorkflowRule } from '../../../config/contracts/comfy/frozen-manifest.ts';
import type { FrozenComfyPolicy, WorkflowDetail } from '../../comfy/frozen-policy.ts';

/** A workflow as its catalogue tells of it, with its graph. */
export interface RunWorkflow extends WorkflowDetail {
  title?: string;
  models?: string[];
}

export interface WorkflowCatalogPort {
  detail(request: { id: string; includeGraph: boolean }): Promise<RunWorkflow>;
}

export interface FrozenPolicyPort
  extends Pick<FrozenComfyPolicy, 'verifyWorkflow' | 'verifyCompiledWorkflow' | 'verifyWorkflowSource'> {
  manifest: { workflows: Readonly<Record<string, WorkflowRule>> };
}
