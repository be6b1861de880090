// Sends what is written: Enter alone begins a new line.
export const SEND_SHORTCUT = 'Ctrl+Enter';

export function isSendShortcut(
  event: Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'metaKey' | 'altKey'>,
): boolean {
  return event.key === 'Enter' && (event.ctrlKey || event.metaKey) && !event.altKey;
}
