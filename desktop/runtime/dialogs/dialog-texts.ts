// The words on the dialogs, handed in by the application.

export interface DialogTexts {
  /** Their own, in which dates are written too. */
  language: string;
  cancel: string;
  open: string;
  save: string;
  /** Takes the chosen folder, or the one that is shown. */
  choose: string;
  fileName: string;
  allFiles: string;
  up: string;
  newFolder: string;
  newFolderName: string;
  create: string;
  replace: string;
  /** "{name}" stands for the file. */
  replaceQuestion: string;
  emptyFolder: string;
  columns: { name: string; modified: string; size: string };
  places: Record<
    'home' | 'desktop' | 'documents' | 'downloads' | 'music' | 'pictures' | 'videos' | 'computer',
    string
  >;
}
