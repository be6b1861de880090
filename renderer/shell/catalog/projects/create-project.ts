// A project under a name of its user's choice.
import { failureOf } from '../../../../config/contracts/failure.ts';
import type { ProjectSummary } from '../../../../config/contracts/project-answers.ts';

export interface ProjectCreation {
  projects: readonly Pick<ProjectSummary, 'projectId' | 'title'>[];
  /** Empty when none was made. */
  onCreateProject(): Promise<string>;
  onRenameProject(projectId: string, name: string): Promise<void>;
}

const NAME_FAULTS = ['project_name_blocked', 'project_name_invalid'];

/** Answers the id of the new project. */
export async function createNamedProject(
  name: string,
  { projects, onCreateProject, onRenameProject }: ProjectCreation,
): Promise<string> {
  if (projects.some(({ title }) => title?.trim() === name)) throw new Error('project_name_taken');
  const projectId = await onCreateProject();
  if (!projectId) throw new Error('project_not_created');
  try {
    await onRenameProject(projectId, name);
  } catch (error) {
    throw NAME_FAULTS.some((fault) => failureOf(error).code.includes(fault))
      ? error
      : new Error('project_created_unnamed');
  }
  return projectId;
}
