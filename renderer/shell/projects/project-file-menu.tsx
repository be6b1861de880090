import { ArchiveRestore, FileDown, FileUp, Plus, Save } from 'lucide-react';
import type { ChangeEvent } from 'react';
import { askText } from '../../ui/notices/alerts.ts';
import type { MenuEntry } from '../../ui/surfaces/menu.tsx';
import type { SidebarOperations } from '../sidebar/sidebar-operations.ts';
import type { ProjectFiles } from './project-files.ts';

export interface ProjectFileEntriesProps {
  operations: SidebarOperations;
  files: ProjectFiles;
  onSave: () => void;
}

const INPUT_ID = 'project-import-input';

/** What can be done with the project as a file. */
export function projectFileEntries({ operations, files, onSave }: ProjectFileEntriesProps): MenuEntry[] {
  return [
    {
      id: 'save',
      label: '保存当前工程',
      icon: Save,
      hint: 'Ctrl+S',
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
        if (await files.mayImport()) document.getElementById(INPUT_ID)?.click();
      },
    },
    {
      id: 'export',
      label: '导出工程',
      icon: FileDown,
      actionId: 'shell.file.export',
      onSelect: () => void files.exportProject(),
    },
    {
      id: 'restore',
      label: '恢复归档…',
      icon: ArchiveRestore,
      actionId: 'shell.file.restore-archive',
      async onSelect() {
        const path = await askText({
          title: '恢复归档',
          text: '归档位于项目库的“_archives”文件夹。',
          label: '归档文件的完整路径',
        });
        if (path) await operations.handleRestoreArchive(path);
      },
    },
  ];
}

/** The browser's way to a file of the user. */
export function ProjectImportInput({ files }: Pick<ProjectFileEntriesProps, 'files'>) {
  const onChange = ({ target }: ChangeEvent<HTMLInputElement>) => {
    const [file] = target.files ?? [];
    // The same file can be picked again.
    target.value = '';
    if (file) void files.importFile(file);
  };
  return <input id={INPUT_ID} type="file" accept=".fbos,.json" hidden onChange={onChange} />;
}
