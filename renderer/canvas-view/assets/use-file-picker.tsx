import { type ReactNode, useRef, useState } from 'react';

export interface FilePicker {
  pick(): void;
  /** One file of these types. */
  pickOne(accept: string): void;
  input: ReactNode;
}

/** Opens the system's choice of files. The element has to stand on the page. */
export function useFilePicker(onFiles: (files: File[]) => void): FilePicker {
  const element = useRef<HTMLInputElement>(null);
  const [actions] = useState(() => {
    const open = (accept: string, multiple: boolean) => {
      if (!element.current) return;
      Object.assign(element.current, { accept, multiple });
      element.current.click();
    };
    return { pick: () => open('', true), pickOne: (accept: string) => open(accept, false) };
  });
  return {
    ...actions,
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
