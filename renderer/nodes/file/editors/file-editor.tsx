/*
 * Picks the editor for a file by the ending of its name and loads that editor's code only when
 * needed. The card's own fallback stands in its place until then.
 */
import { type ComponentType, Suspense, useRef } from 'react';
import { lazyPart } from '../../../ui/surfaces/lazy-part.ts';
import type { FileEditorProps } from './file-editor-props.ts';
import './file-editor.css';

const JsonFileEditor = lazyPart(async () => ({
  default: (await import('./json-file-editor.tsx')).JsonFileEditor,
}));
const SubtitleFileEditor = lazyPart(async () => ({
  default: (await import('./subtitle-file-editor.tsx')).SubtitleFileEditor,
}));
const EDITORS: readonly (readonly [name: RegExp, editor: ComponentType<FileEditorProps>])[] = [
  [/\.json$/i, JsonFileEditor],
  [/\.(srt|vtt)$/i, SubtitleFileEditor],
];

export const isEditableFile = (fileName: string): boolean => EDITORS.some(([name]) => name.test(fileName));

/** Writes in the file that the card shows. */
export function FileEditor({ fileName, ...props }: FileEditorProps & { fileName: string }) {
  // The caller must have asked `isEditableFile` first: for another name `find` gives undefined and
  // this line throws. `A.SRT` gets the subtitle editor, as case is ignored.
  const [, Editor] = EDITORS.find(([name]) => name.test(fileName))!;
  // The press that selects the card does not open its text as well.
  const wasReady = useRef(false);
  return (
    <div
      className="file-editor"
      onPointerDownCapture={() => {
        // Noted at the press, before selecting can change `canEdit`. Clicks from the keyboard have
        // a `detail` of 0 and pass.
        wasReady.current = props.canEdit;
      }}
      onClickCapture={(event) => event.detail > 0 && !wasReady.current && event.stopPropagation()}
    >
      <Suspense fallback={props.fallback}>
        <Editor {...props} />
      </Suspense>
    </div>
  );
}
