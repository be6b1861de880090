import { type ReactNode, useRef } from 'react';

/** Opens the system's choice of files. The element has to stand on the page. */
export function useFilePicker(onFiles: (files: File[]) => void): { pick(): void; input: ReactNode } {
  const element = useRef<HTMLInputElement>(null);
  return {
    pick: () => element.current?.click(),
    input: (
      <input
        ref={element}
        type="file"
        multiple
        hidden
        onChange={(event) => {
          onFiles([...(event.target.files ?? [])]);
          event.target.value = '';
        }}
      />
    ),
  };
}
