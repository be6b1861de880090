/*
 * Builds the menu entries for saving, creating, importing, exporting, archiving and restoring a
 * project, and renders the two hidden file inputs that some of them open. The import and restore
 * entries find their input by its id and click it; the input's change handler then carries the
 * work on, so the inputs must be mounted while the menu is in use. Without them the optional call
 * does nothing and no picker appears. The work itself lies in the files and operations passed in.
 */
import { Archive, ArchiveRestore, FileDown, FileUp, Plus, Save } from 'lucide-react';
import type { ChangeEvent } from 'react';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { askText } from '../../ui/notices/alerts.ts';
import type { MenuEntry } from '../../ui/surfaces/menu.tsx';
import type { SidebarOperations } from '../sidebar/sidebar-operations.ts';
import type { ProjectFiles } from './project-files.ts';

export interface ProjectFileEntriesProps {
  operations: SidebarOperations;
  files: ProjectFiles;
  onSave: () => void;
  /** The open one. */
  projectId: () => string;
}

const INPUT_ID = 'project-import-input';
const ARCHIVE_INPUT_ID = 'project-archive-input';

/** What can be done with the project as a file. */
export function projectFileEntries({
  operations,
  files,
  onSave,
  projectId,
}: ProjectFileEntriesProps): MenuEntry[] {
  return [
    {
      id: 'save',
      label: '保存当前工程',
      icon: Save,
      shortcut: 'Ctrl+S',
      actionId: 'shell.file.save',
      onSelect: onSave,
    },
    {
      id: 'new',
      label: '新建项目',
      icon: Plus,
      actionId: 'shell.file.new-project',
      onSelect: () => void operations.handleCreateProject(),
    },
    {
      id: 'import',
      label: '导入工程…',
      icon: FileUp,
      actionId: 'shell.file.import',
      async onSelect() {
        // Asked before the picker opens, so that a refusal comes before the user has chosen a
        // file.
        if (await files.mayImport()) document.getElementById(INPUT_ID)?.click();
      },
    },
    '-',
    {
      id: 'export',
      label: '导出工程',
      detail: '不含素材文件',
      icon: FileDown,
      actionId: 'shell.file.export',
      onSelect: () => void files.exportProject(),
    },
    {
      id: 'archive',
      label: '归档项目',
      detail: '含全部素材文件',
      icon: Archive,
      actionId: 'shell.file.archive',
      // The id is fetched on selection, so the project open at that moment is archived, even if
      // the entries were built earlier.
      onSelect: () => void operations.handleArchiveProject(projectId()),
    },
    {
      id: 'restore',
      label: '恢复归档…',
      icon: ArchiveRestore,
      actionId: 'shell.file.restore-archive',
      async onSelect() {
        // Only the application learns where a picked file lies.
        if (getLocalBackend().offers('resolveSelectedFilePath')) {
          document.getElementById(ARCHIVE_INPUT_ID)?.click();
          return;
        }
        // Without a way to resolve a picked file, the user types the path, starting from the
        // likely archive. An empty answer ends it here.
        const path = await askText({
          title: '恢复归档',
          text: '归档位于项目库的“_archives”文件夹。',
          label: '归档文件的完整路径',
          value: await operations.likelyArchive(),
        });
        if (path) await operations.handleRestoreArchive(path);
      },
    },
  ];
}

/** The way to files of the user: a project to import, or an archive. */
export function ProjectFileInputs({
  files,
  operations,
}: Omit<ProjectFileEntriesProps, 'onSave' | 'projectId'>) {
  const picked = (use: (file: File) => void) => {
    return ({ target }: ChangeEvent<HTMLInputElement>) => {
      // The file must be taken out before the value is cleared, because clearing also empties the
      // input's file list. A selection without a file calls nothing.
      const [file] = target.files ?? [];
      // The same file can be picked again.
      target.value = '';
      if (file) use(file);
    };
  };
  const restore = async (file: File) => {
    // A null path goes on as an empty string, so the restore operation is still called and has to
    // deal with it.
    const path = await getLocalBackend().resolveSelectedFilePath(file);
    await operations.handleRestoreArchive(path ?? '');
  };
  return (
    <>
      <input
        id={INPUT_ID}
        type="file"
        accept=".fbos,.json"
        hidden
        onChange={picked((file) => void files.importFile(file))}
      />
      <input
        id={ARCHIVE_INPUT_ID}
        type="file"
        accept=".quillion-archive"
        hidden
        onChange={picked((file) => void restore(file))}
      />
    </>
  );
}
