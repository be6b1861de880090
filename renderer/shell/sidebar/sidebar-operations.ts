// What the sidebar does with projects and canvases. Each failure is reported under the label of its command.
import { failureOf, finding, thrown } from '../../../config/contracts/failure.ts';
import type { ProjectSummary } from '../../../config/contracts/project-answers.ts';
import { confirmAction, showAlert } from '../../ui/notices/alerts.ts';
import { showToast } from '../../ui/notices/toasts.ts';
import type { ActionRunner } from '../action-runner.ts';
import type { ProjectDeletions } from '../projects/project-catalog.ts';
import { newProjectId } from '../projects/project-names.ts';
import type { Workspace } from '../workspace.ts';

type InProject = Pick<ProjectSummary, 'projectId'>;

/**
 * The boolean tells whether the command itself worked, not whether its follow-up did: a canvas
 * that was made but not opened still gives true, and so does an archive whose folder could not be
 * shown.
 */
export interface SidebarOperations {
  handleNewWindow(): Promise<boolean>;
  handleCreateProject(): Promise<boolean>;
  handleDeleteProject(projectId: string): Promise<boolean>;
  /** The dialog that asks for it lists the projects that stayed; a failure of the whole is told here. */
  handleDeleteProjects(projectIds: readonly string[]): Promise<ProjectDeletions>;
  handleRenameProject(projectId: string, displayName: string): Promise<boolean>;
  /**
   * An empty groupName takes the project out of its group.
   */
  handleSetProjectGroup(projectId: string, groupName: string): Promise<boolean>;
  handleRevealProjectFolder(projectId: string): Promise<boolean>;
  handleOpenCanvas(project: InProject, canvasId: string): Promise<boolean>;
  handleCreateCanvas(project: InProject): Promise<boolean>;
  handleRenameCanvas(projectId: string, canvasId: string, displayName: string): Promise<boolean>;
  handlePinCanvas(projectId: string, canvasId: string, pinned: boolean): Promise<boolean>;
  handleDeleteCanvas(project: InProject, canvasId: string): Promise<boolean>;
  handleMoveCanvas(project: InProject, canvasId: string, target: ProjectSummary): Promise<boolean>;
  /** Gives a project another id, and with it another folder. */
  handleMoveProject(projectId: string, nextProjectId: string): Promise<boolean>;
  handleQuarantineProject(projectId: string): Promise<boolean>;
  handleArchiveProject(projectId: string): Promise<boolean>;
  /** The archive made last in this window, else the folder of archives; nothing where it is not known. */
  likelyArchive(): Promise<string>;
  /**
   * Also false when the project still exists and the user declines to restore it as another one.
   */
  handleRestoreArchive(archivePath: string): Promise<boolean>;
}

export function createSidebarOperations(workspace: Workspace, run: ActionRunner): SidebarOperations {
  // The backend is kept as a function and called anew in each command, so what it offers is asked
  // at that moment.
  const { catalog, directory, backend } = workspace;
  // Set only after an archive has succeeded, so a failed attempt leaves the earlier path for
  // likelyArchive.
  let lastArchive = '';

  /** What the command answers when it worked, said as a notice. */
  const runWithNotice = async (label: string, notice: string, action: () => Promise<unknown>) => {
    const isDone = await run(label, action);
    if (isDone) showToast(notice);
    return isDone;
  };

  // Throws on refusal, so it has to be called inside an action given to run, which then reports
  // the failure.
  async function reveal(path: string): Promise<void> {
    const authority = backend();
    if (!authority.offers('revealPath')) throw new Error('folder_opening_unsupported');
    const answer = await authority.revealPath(path);
    // An answer without an error code gets a general one. No answer at all counts as success,
    // because only an explicit ok of false is refused.
    if (answer?.ok === false) throw thrown(answer.error ? answer : 'folder_opening_failed');
  }

  return Object.freeze<SidebarOperations>({
    // The async wrapper turns an error thrown by backend() itself into a rejection, which run can
    // report like the others.
    handleNewWindow: () => run('新建窗口', async () => backend().newWorkspaceWindow()),
    handleCreateProject: () => run('新建项目', () => catalog.createProject()),
    handleDeleteProject: (projectId) => run('删除项目', () => catalog.deleteProject(projectId)),
    async handleDeleteProjects(projectIds) {
      // The deletion starts once and its promise is used twice: run reports a failure of the
      // whole, and the caller gets the detailed result, or the same rejection.
      const deletion = catalog.deleteProjects(projectIds);
      await run('批量删除项目', () => deletion);
      return deletion;
    },
    handleRenameProject: (projectId, displayName) =>
      run('重命名项目', () => catalog.renameProject(projectId, displayName)),
    handleSetProjectGroup: (projectId, groupName) =>
      runWithNotice(
        groupName ? '移入项目' : '移出项目',
        groupName ? '已移入该项目。' : '已移出项目。',
        async () => {
          const project = await backend().projectDiagnostics({ projectId });
          // The change is tied to the revision just read. Without one, nothing is sent: answer
          // becomes false and the command fails as unanswered, which also covers an empty reply
          // from the backend.
          const expectedRevision = project?.revision;
          const answer =
            expectedRevision !== undefined &&
            (await backend().projectSetGroup({ projectId, groupName, expectedRevision }));
          if (!answer) throw new Error('project_group_unanswered');
          if (answer.ok === false) throw new Error('project_group_refused');
          // Reached only after the group was accepted, so the list shows the new grouping.
          catalog.reloadProjectCatalog();
        },
      ),
    handleRevealProjectFolder: (projectId) =>
      runWithNotice('打开所在文件夹', '已在文件资源管理器中打开。', async () => {
        // Spreading an undefined answer gives an empty object, so a missing reply ends in
        // project_folder_unknown instead of a destructuring error.
        const { projectDirectory } = { ...(await backend().projectDiagnostics({ projectId })) };
        if (!projectDirectory) throw new Error('project_folder_unknown');
        await reveal(projectDirectory);
      }),
    handleOpenCanvas: ({ projectId }, canvasId) =>
      run('打开创作页', () => workspace.openCanvas(projectId, canvasId)),
    handleCreateCanvas: ({ projectId }) =>
      runWithNotice('新建创作页', '已新建创作页。', async () => {
        const { canvas: before } = workspace.open.getState();
        // Copied before the wait because the canvas object can be changed in place. The check
        // below therefore needs both the object's identity and this id.
        const left = before.canvasId;
        const canvasId = await directory.createCanvas(projectId);
        const { canvas } = workspace.open.getState();
        // Who went elsewhere meanwhile stays there, and so does who is about to.
        if (canvas !== before || (left && canvas.canvasId !== left)) return;
        // The canvas being left is named only if it belongs to the same project. Making film-c2
        // while film is open in project film passes film; making it from another project passes
        // undefined.
        await workspace.openCanvas(projectId, canvasId, before.projectId === projectId ? left : undefined);
      }),
    handleRenameCanvas: (projectId, canvasId, displayName) =>
      run('重命名画布', () => directory.renameCanvas(projectId, canvasId, displayName)),
    handlePinCanvas: (projectId, canvasId, pinned) =>
      run(pinned ? '置顶' : '取消置顶', () => directory.pinCanvas(projectId, canvasId, pinned)),
    handleDeleteCanvas: ({ projectId }, canvasId) =>
      run('删除创作页', async () => {
        await directory.deleteCanvas(projectId, canvasId);
        // Another may have been opened while it was deleted, or be about to open.
        const { canvas } = workspace.open.getState();
        // Only a canvas that is still the open one needs a replacement, which is the canvas whose
        // id equals the project's id. Leaving out this check would pull the user back from
        // wherever they went.
        if (canvas.projectId === projectId && canvas.canvasId === canvasId) {
          await workspace.openCanvas(projectId, projectId, canvasId);
        }
      }),
    handleMoveCanvas: ({ projectId }, canvasId, target) =>
      runWithNotice('移动创作页', '已移动创作页。', () =>
        workspace.moveCanvas(projectId, canvasId, target.projectId),
      ),
    handleMoveProject: (projectId, nextProjectId) =>
      run('更改项目标识', () => catalog.moveProject(projectId, nextProjectId)),
    handleQuarantineProject: (projectId) =>
      runWithNotice('移出项目库', '已移出项目库，文件保留在“_quarantine”文件夹。', () =>
        catalog.quarantineProject(projectId),
      ),
    async handleArchiveProject(projectId) {
      const isDone = await run('归档项目', async () => {
        lastArchive = (await catalog.archiveProject(projectId)).archivePath;
      });
      if (!isDone) return false;
      // A copy, since another archive may change lastArchive while the question below is waiting
      // for its answer.
      const path = lastArchive;
      const text = finding('project_archived', { path });
      if (!backend().offers('revealPath')) await showAlert(text, '归档项目');
      else {
        const labels = { confirmLabel: '打开所在文件夹', cancelLabel: '知道了' };
        const isWanted = await confirmAction({ title: '归档项目', text, ...labels });
        // The result is dropped on purpose of the return below: the archive exists even if its
        // folder can't be opened, and run has already reported that failure under its own label.
        if (isWanted) await run('打开所在文件夹', () => reveal(path));
      }
      return true;
    },
    async likelyArchive() {
      if (lastArchive) return lastArchive;
      // Without an archive from this window, the place is worked out from the folder of the open
      // project. A failed lookup ends in an empty string, not an error.
      const { projectId } = workspace.open.getState().canvas;
      const project = await backend()
        .projectDiagnostics({ projectId })
        .catch(() => undefined);
      // Splits off the last part of the path and keeps its separator: /work/film gives root /work/
      // and the result /work/_archives/, while a path with backslashes keeps backslashes. A path
      // that ends in a separator doesn't match and gives an empty string.
      const [, root, separator] = /^(.*([/\\]))[^/\\]+$/.exec(project?.projectDirectory ?? '') ?? [];
      return root ? `${root}_archives${separator}` : '';
    },
    async handleRestoreArchive(archivePath) {
      let isTaken = false;
      const restore = (nextProjectId?: string) =>
        runWithNotice('恢复归档', '已恢复项目。', () =>
          catalog.restoreProjectArchive(archivePath, nextProjectId),
        );
      const isDone = await run('恢复归档', async () => {
        try {
          await catalog.restoreProjectArchive(archivePath);
        } catch (error) {
          // A taken id is not rethrown, so run reports nothing and answers true. That is why
          // isTaken has to be looked at before isDone.
          isTaken = failureOf(error).code === 'project_target_exists';
          if (!isTaken) throw error;
        }
      });
      if (!isTaken) {
        if (isDone) showToast('已恢复项目。');
        return isDone;
      }
      const isWanted = await confirmAction({
        title: '恢复归档',
        text: '此项目仍在项目库中。归档可以恢复为另一个项目，现有项目保持不变。',
        confirmLabel: '恢复为另一个项目',
      });
      // Declining answers false. Otherwise a second restore runs with a new id, and its failures,
      // even another taken id, are reported in the ordinary way.
      return isWanted && restore(newProjectId(''));
    },
  });
}
