import type { WorkflowCatalogEntry } from '../../../config/contracts/agents/workflow-catalog.ts';
import type { Translate } from '../../i18n/translate.ts';

type Named = Pick<WorkflowCatalogEntry, 'source' | 'title' | 'description'>;

/** What the user has written stands as he wrote it. */
export const shownWorkflow = <Workflow extends Named>(workflow: Workflow, t: Translate): Workflow =>
  workflow.source === 'user'
    ? workflow
    : { ...workflow, title: t(workflow.title), description: t(workflow.description) };
