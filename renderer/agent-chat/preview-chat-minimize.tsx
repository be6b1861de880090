/*
 * Draws the chat's minimize button; its pointerdown stops here, so React handlers around it don't
 * react to the press.
 */
import { Minimize2 } from 'lucide-react';
import { IconButton } from '../ui/controls/icon-button.tsx';

export function PreviewChatMinimizeButton({ onMinimize }: { onMinimize: () => void }) {
  return (
    <IconButton
      icon={Minimize2}
      label="最小化聊天"
      actionId="agent.preview-chat.minimize"
      onPointerDown={(event) => event.stopPropagation()}
      onClick={onMinimize}
    />
  );
}
