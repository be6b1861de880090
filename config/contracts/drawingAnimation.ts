// What a drawing is, for every process: its scene, the one way to check it, and what it shows and sounds like.
export * from './drawing/agent-contract.ts';
export * from './drawing/drawing-frame.ts';
export * from './drawing/drawing-paper.ts';
export * from './drawing/drawing-scene.ts';
export * from './drawing/drawingEasing.ts';
export * from './drawing/drawingSound.ts';
export * from './drawing/export-settings.ts';
export { applyDrawingLayerEdits, type DrawingLayerEdit } from './drawing/layer-edits.ts';
export { normalizeDrawingScene } from './drawing/normalize-scene.ts';
