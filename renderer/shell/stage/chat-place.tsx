import type { ReactNode } from 'react';
import { holdFocusForChatField } from '../../chat/awaited-field.ts';

/** The column beside the canvas, in its width also while nothing stands there yet. */
export function ChatPlace({ share, children }: { share: number; children?: ReactNode }) {
  return (
    <aside ref={holdFocusForChatField} className="shell-chat" style={{ flexBasis: `${share * 100}%` }}>
      {children}
    </aside>
  );
}
