import type { WorkflowCatalogEntry } from '../../../config/contracts/agents/workflow-catalog.ts';
import { type Failure, finding } from '../../../config/contracts/failure.ts';
import type { Translate } from '../../i18n/translate.ts';

type Named = Pick<WorkflowCatalogEntry, 'source' | 'title' | 'description'>;

/** What the user has written stands as he wrote it. */
export const shownWorkflow = <Workflow extends Named>(workflow: Workflow, t: Translate): Workflow =>
  workflow.source === 'user'
    ? workflow
    : { ...workflow, title: t(workflow.title), description: t(workflow.description) };

/** Why a workflow is offered at no card: ComfyUI saves what it can't run, unless it is told to export it. An empty one is only begun. */
export const unusableBecause = ({
  executable,
  nodeCount,
}: Pick<WorkflowCatalogEntry, 'executable' | 'nodeCount'>): Failure | undefined =>
  executable || nodeCount === 0 ? undefined : finding('workflow_executable_snapshot_required');
