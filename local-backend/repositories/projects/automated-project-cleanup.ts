// Notes once which projects look like leftovers of test automation. It moves and deletes nothing: names are only hints.
import { mkdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { replaceFileSync } from '../../files/atomic-file.ts';

/**
 * The types `[]` and `false` let the compiler refuse a receipt that reports a move or a deletion,
 * so a change that starts to move projects has to change this type too.
 */
export interface AutomatedProjectCleanupReceipt {
  schema: 'fabrio.legacy-automated-project-cleanup.v1';
  completedAt: number;
  contaminated: boolean;
  explicitCount: number;
  ambiguousCount: number;
  moved: [];
  failed: [];
  deferred: { projectId: string }[];
  automaticDeletion: false;
}

interface ListedProject {
  projectId: string;
  title?: string;
  unavailable?: unknown;
}

/**
 * Relative to the projects folder. A receipt found under this name ends the scan for good, so
 * changed rules take effect there only under another name.
 */
const RECEIPT_FILE = join('.quillion', 'legacy-automated-project-cleanup-v1.json');
const EXPLICIT_AUTOMATION_ID =
  /^(e2e|test|fixture|probe|accept(?:ance)?|audit|qa|smoke|commercial|capture|diag|visual)-/i;
/**
 * Not anchored, so one of these words counts anywhere in a title; `\b` keeps "fixtures" from
 * matching.
 */
const EXPLICIT_AUTOMATION_TITLE = /测试|门禁|验收|审计|探针|\bfixture\b/i;
/**
 * Twelve digits that begin with 20, a dash and twelve hex digits, as in
 * "202501011230-0a1b2c3d4e5f".
 */
const TIMESTAMP_PROJECT_ID = /^20\d{10}-[a-f0-9]{12}$/i;
const TIMESTAMP_TITLE = /^新建创作\s+20\d{10}$/;
/** So many of them are no accident; then also projects count that a user could have left untitled. */
const CONTAMINATED_FROM = 10;

/** Answers the receipt of the first time. */
export async function cleanupLegacyAutomatedProjects(
  manager: { listProjects(): Promise<unknown> },
  projectsRoot: string,
): Promise<AutomatedProjectCleanupReceipt> {
  const file = join(projectsRoot, RECEIPT_FILE);
  try {
    // Returned as parsed, without a check of its fields. A file that is absent or isn't JSON ends
    // in the empty catch, and the scan runs.
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch {}
  const { targets, ...counts } = planLegacyAutomatedProjectCleanup(await manager.listProjects());
  const receipt: AutomatedProjectCleanupReceipt = {
    schema: 'fabrio.legacy-automated-project-cleanup.v1',
    completedAt: Date.now(),
    ...counts,
    moved: [],
    failed: [],
    deferred: targets.map((projectId) => ({ projectId })),
    automaticDeletion: false,
  };
  mkdirSync(dirname(file), { recursive: true });
  replaceFileSync(file, JSON.stringify(receipt, null, 2));
  return receipt;
}

export function planLegacyAutomatedProjectCleanup(projects: unknown) {
  // An answer that is no array counts as an empty list.
  const listed = (Array.isArray(projects) ? (projects as ListedProject[]) : []).filter(
    ({ projectId, unavailable }) => projectId !== 'default' && !unavailable,
  );
  const explicit = listed.filter(isExplicitAutomatedProject);
  const contaminated = explicit.length >= CONTAMINATED_FROM;
  // With 9 explicit projects this stays empty; with 10 it takes those whose id and title both look
  // generated.
  const ambiguous = listed.filter(
    ({ projectId, title = '' }) =>
      contaminated && TIMESTAMP_PROJECT_ID.test(projectId) && TIMESTAMP_TITLE.test(title),
  );
  // An id listed twice becomes one target, though both counts above include it twice.
  const targets = [...new Set([...explicit, ...ambiguous].map(({ projectId }) => projectId))];
  return {
    contaminated,
    explicitCount: explicit.length,
    ambiguousCount: ambiguous.length,
    targets,
  };
}

export function isExplicitAutomatedProject({ projectId, title = '' }: ListedProject): boolean {
  return EXPLICIT_AUTOMATION_ID.test(projectId.trim()) || EXPLICIT_AUTOMATION_TITLE.test(title.trim());
}
