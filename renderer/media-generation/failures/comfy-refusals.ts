// What keeps a workflow from running, before it is submitted and when it is.
import type { ComfyInputIssue } from '../../../config/contracts/comfy/comfy-input-constraints.ts';
import { runRefusalFailure } from '../../../config/contracts/comfy/run-refusal.ts';
import type { ComfyRunPreflight, ComfyRunRefusal } from '../../../config/contracts/comfy/run-requests.ts';
import { thrown } from '../../../config/contracts/failure.ts';
import { comfyWorkflowPreflightError } from './generation-errors.ts';

/**
 * Without a running ComfyUI nobody can check a workflow of the user's own; that is done before it is submitted. Where there
 * is no ComfyUI at all, it is what is missing, not the models.
 */
export function blockingIssues({ mode, issues, managedRootKnown }: ComfyRunPreflight): ComfyInputIssue[] {
  const open = ['comfy_workflow_not_frozen', ...(managedRootKnown === false ? ['model_file_missing'] : [])];
  return mode === 'static' ? issues.filter(({ code }) => !open.includes(code)) : issues;
}

export const refusedRun = (refusal: ComfyRunRefusal): Error =>
  refusal.issues?.length ? comfyWorkflowPreflightError(refusal.issues) : thrown(runRefusalFailure(refusal));
