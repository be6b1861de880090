/*
 * Filters projects by group and search text, then sorts the filtered copy, so the caller's array
 * keeps its order.
 */
import type { ProjectSummary } from '../../../../config/contracts/project-answers.ts';

export type ProjectOrder = 'newest' | 'name';

/** What the library shows for a search, in a group, in an order. */
export function listedProjects(
  projects: readonly ProjectSummary[],
  { search, order, group }: { search: string; order: ProjectOrder; group: string },
): ProjectSummary[] {
  // A blank search leaves every project in, as does an empty group.
  const wanted = search.trim().toLowerCase();
  const nameOf = ({ title, projectId }: ProjectSummary) => title || projectId;
  const found = projects.filter(
    (project) =>
      (!group || project.groupName === group) &&
      (!wanted || `${nameOf(project)}\n${project.groupName ?? ''}`.toLowerCase().includes(wanted)),
  );
  // A project without a date counts as 0 and goes last.
  if (order === 'newest') return found.sort((one, other) => (other.updatedAt ?? 0) - (one.updatedAt ?? 0));
  // Numeric collation puts 第2集 before 第10集.
  const { compare } = new Intl.Collator('zh-CN', { numeric: true });
  return found.sort((one, other) => compare(nameOf(one), nameOf(other)));
}
