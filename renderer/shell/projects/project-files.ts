// Whole projects in and out of the workspace, as files that the user picks and keeps.
import { failureOf, finding } from '../../../config/contracts/failure.ts';
import { MAX_PROJECT_FILE_BYTES } from '../../../config/contracts/limits.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type { Translate } from '../../i18n/translate.ts';
import type { CanvasStore } from '../../model/canvas-store.ts';
import { firstNames } from '../../model/importing/import-batches.ts';
import { shownProjectTitle } from '../../model/project/project-title.ts';
import { shownViewport } from '../../model/viewport/canvas-camera.ts';
import { registerExitGuard } from '../../persistence/persistence-registry.ts';
import { tellWhenLong } from '../../ui/notices/toasts.ts';
import { flushWorkspaceForBackup } from './project-backups.ts';
import { projectFileNotice } from './project-file-notice.ts';

/**
 * `canvas` is a call rather than a fixed store because it is asked again after waits: comparing
 * its answer with the store taken at the start shows whether the user has moved on.
 */
export interface ProjectFilesHost {
  backend(): LocalBackend;
  canvas(): CanvasStore;
  confirmProjectTransition(): Promise<boolean>;
  openImported(projectId: string, canvasId: string): Promise<void>;
  /** Tells the user and waits until he has read it. */
  alert(text: Said): Promise<void>;
  /** In the language of the page. */
  say: Translate;
  /** `tell` says what its user reads, from what the file is called where it lies. */
  download(fileName: string, content: string, tell: (savedAs: string) => Said): void;
}

export interface ProjectFiles {
  /** Whether the user may pick a file now. */
  mayImport(): Promise<boolean>;
  /**
   * Only `size` and `text` of the browser's `File` are needed, and `size` is looked at first.
   */
  importFile(file: Pick<File, 'size' | 'text'>): Promise<void>;
  exportProject(): Promise<void>;
  /** Writes a clip editor's timeline as a draft for the editor Jianying, and shows it in its folder. */
  exportJianying(nodeId: string): Promise<void>;
}

const ENDING = '.fbos';
const BUSY = 'project_files_busy';

/** What the user reads, by words in the code of the failure. */
const REASONS: readonly [RegExp, string][] = [
  [/version|unsupported_format/i, 'project_file_of_other_version'],
  [/too_large|size_limit|size_invalid/i, 'project_file_too_large'],
  [/invalid|malformed|parse|json|document_validation|nesting_limit/i, 'project_file_malformed'],
  [/not_found|unavailable|offline|unreachable|fetch failed/i, 'project_file_service_unavailable'],
];

/**
 * The three operations share one `isBusy` flag through `exclusively`, so an import and an export
 * can't overlap. Errors thrown inside the work are turned into an alert there, and callers get a
 * promise that resolves even though the work failed.
 */
export function createProjectFiles(host: ProjectFilesHost): ProjectFiles {
  let isBusy = false;

  /** One at a time; the window stays open until it is done. */
  async function exclusively(failure: string, work: () => Promise<void>, guarded = true): Promise<void> {
    // A call made during another is dropped, not queued: it resolves at once and the user is told
    // nothing.
    if (isBusy) return;
    // The draft export passes `guarded` as false, so it registers no exit guard and gets an empty
    // release function instead.
    const release = guarded ? registerExitGuard(BUSY) : () => {};
    // Set with no `await` since the check above, so two calls can't both get past it.
    isBusy = true;
    const endNotice = tellWhenLong('请稍候…');
    try {
      // The waiting notice ends as soon as the work settles, before the `catch` below puts up its
      // alert.
      await work().finally(endNotice);
    } catch (error) {
      const reason = failureOf(error);
      // The first matching pattern wins, so the order of `REASONS` counts. The code
      // `project_file_invalid` misses the version and size patterns, hits `invalid` in the third
      // and becomes `project_file_malformed`; a code with `size_invalid` would fit the third too,
      // but is caught by the second.
      const code = REASONS.find(([words]) => words.test(reason.code))?.[1];
      // Waiting here keeps `isBusy` and the exit guard in place until the user has read the
      // message. A draft export, or a code that no pattern knows, passes on the failure itself as
      // the reason.
      await host.alert({
        code: failure,
        values: { reason: failure === 'project_draft_not_exported' || !code ? reason : { code, values: {} } },
      });
    } finally {
      isBusy = false;
      release();
    }
  }

  // The export requests carry ids but no document, so edits still pending in the canvas have to be
  // flushed before the backend is asked.
  const store = (canvas: CanvasStore) =>
    flushWorkspaceForBackup(canvas.projectId, () => canvas.flushPendingChanges(), true);

  // Compares the store objects, not project ids, so a different store for the same project also
  // counts as a change. The error ends the work and reaches the user through `exclusively`.
  const requireCurrent = (canvas: CanvasStore, code: string) => {
    if (host.canvas() !== canvas) throw new Error(code);
  };

  return Object.freeze<ProjectFiles>({
    // While something runs the answer is false and the user isn't asked. `importFile` doesn't ask
    // for this confirmation itself, so its caller has to do so first.
    mayImport: async () => !isBusy && host.confirmProjectTransition(),

    importFile: (file) =>
      exclusively('project_not_imported', async () => {
        // Checked before `text()`, so that an oversized file is never read into memory. A file of
        // exactly the limit passes.
        if (file.size > MAX_PROJECT_FILE_BYTES) throw new Error('project_file_too_large');
        // Taken before the first wait; a later one would hide a change made while the file was
        // being read.
        const canvas = host.canvas();
        const content = await file.text();
        if (content === '') throw new Error('project_file_invalid');
        // A canvas that isn't ready is not flushed, and the import goes on without it.
        if (canvas.getState().status === 'ready') await store(canvas);
        // Nothing has been sent to the backend yet, so stopping here leaves no imported project
        // behind.
        requireCurrent(canvas, 'project_changed_while_importing');
        const answer = await host.backend().projectImportFile({ content });
        const { projectId, revision, document, currentCanvasId } = answer ?? {};
        // The `?? {}` above lets a missing answer get this far and fail with the same code as an
        // incomplete one. Revision 0 is accepted, since only being an integer is asked of it.
        if (!answer?.ok || !projectId || !Number.isInteger(revision) || !Array.isArray(document?.nodes)) {
          throw new Error('project_import_result_invalid');
        }
        // The backend has already answered with the new project, so a change of canvas is no error
        // by now: the project just isn't opened. Without a current canvas id, the project id
        // serves as the canvas id.
        if (host.canvas() === canvas) await host.openImported(projectId, currentCanvasId || projectId);
      }),

    async exportProject() {
      const canvas = host.canvas();
      const { projectId } = canvas;
      const backend = host.backend();
      if (!backend.offers('projectExportFile') || canvas.getState().status !== 'ready') {
        await host.alert('项目保存服务不可用，未导出工程。');
        return;
      }
      await exclusively('project_not_exported', async () => {
        await store(canvas);
        requireCurrent(canvas, 'project_changed_while_exporting');
        // Viewport and canvas id are read after the flush and the check, so they tell what is
        // shown at the time of the request.
        const viewport = shownViewport(canvas);
        const activeCanvasId = canvas.getState().canvasId;
        const answer = await backend.projectExportFile({ projectId, activeCanvasId, viewport });
        if (!answer?.ok || typeof answer.content !== 'string')
          throw new Error('project_export_result_invalid');
        const { fileName: given, content } = answer;
        // `film.fbos` loses its five last characters, `film` goes through `shownProjectTitle`, and
        // the ending is put back. This relies on the backend's name carrying that ending.
        const fileName = shownProjectTitle(given.slice(0, -ENDING.length), host.say) + ENDING;
        // Who takes the file to another computer would miss there what it leaves out, and who gives it away forgets what else is in it.
        const code = answer.holdsChats ? 'project_exported_with_chats' : 'project_exported';
        const files = firstNames(answer.unseenTexts ?? []);
        // The message is built in a callback because the name under which the file was saved is
        // known only to the host. Where there are unseen texts, the plain message is nested in a
        // second one that names the files.
        host.download(fileName, content, (name) => {
          const written = finding(code, { name });
          const done = files ? finding('project_exported_with_texts', { written, files }) : written;
          return projectFileNotice(done, 'project_exported_without_media', answer);
        });
      });
    },

    exportJianying: (nodeId) =>
      exclusively(
        'project_draft_not_exported',
        async () => {
          const canvas = host.canvas();
          // Ends without any message, unlike `exportProject`, which alerts when the canvas isn't
          // ready.
          if (canvas.getState().status !== 'ready') return;
          await store(canvas);
          // Looked up only after the flush, so the document is searched as it stands once that
          // wait is over.
          const node = canvas.getDocument().nodes.find(({ id }) => id === nodeId);
          if (dataOf(node).pluginId !== 'clip-studio') throw new Error('clip_timeline_removed');
          const { projectId } = canvas;
          const backend = host.backend();
          if (!backend.offers('clipExport')) throw new Error('clip_timeline_unreadable');
          const { draftDirectory, outputPath } = await backend.clipExport({
            projectId,
            canvasId: canvas.getState().canvasId,
            nodeId,
            format: 'jianying',
            installJianyingDraft: true,
          });
          // Without a draft directory the last part of the output path is cut off:
          // `/drafts/film/a.json` gives `/drafts/film`, and backslashes work alike. A path with no
          // separator stays whole.
          const folder = draftDirectory || outputPath.replace(/[/\\][^/\\]*$/, '');
          const revealed =
            folder && backend.offers('revealPath') ? await backend.revealPath(folder) : undefined;
          // The alert with the path stands in for the folder when there is none, when `revealPath`
          // isn't offered, or when revealing didn't succeed.
          if (!revealed?.ok)
            await host.alert({ code: 'project_draft_exported', values: { path: outputPath } });
        },
        false,
      ),
  });
}
