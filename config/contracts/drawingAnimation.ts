// What a drawing is, for every process: its scene, the one way to check it, and what it shows at a moment.
export * from './drawing/drawing-frame.ts';
export * from './drawing/drawing-scene.ts';
export * from './drawing/drawingEasing.ts';
export * from './drawing/drawingSound.ts';
export * from './drawing/normalize-scene.ts';
