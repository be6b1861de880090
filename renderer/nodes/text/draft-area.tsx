import { type ComponentProps, type RefObject, useLayoutEffect } from 'react';

export interface DraftAreaProps extends Omit<ComponentProps<'textarea'>, 'value' | 'defaultValue' | 'ref'> {
  area: RefObject<HTMLTextAreaElement | null>;
  draft: string;
  onWrite: (text: string) => void;
}

/**
 * The field that a text is written in. The browser takes back what was typed in one go only while nobody writes into
 * the field, and no element leaves the page: so it is touched only when the text changed elsewhere.
 */
export function DraftArea({ area, draft, onWrite, ...field }: DraftAreaProps) {
  useLayoutEffect(() => {
    if (area.current && area.current.value !== draft) area.current.value = draft;
  }, [area, draft]);
  return <textarea {...field} ref={area} onChange={(event) => onWrite(event.target.value)} />;
}
