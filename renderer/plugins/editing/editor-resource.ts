/** Under which an open editor keeps what the store doesn't have yet. */
export const pluginEditorResource = (editSessionId: string): string => `plugin-editor:${editSessionId}`;
