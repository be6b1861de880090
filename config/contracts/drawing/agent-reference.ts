/*
 * Puts guidance, example and schema of a freshly built contract between fixed instructions and
 * returns them as one Markdown text.
 */
import { drawingSceneAgentContract } from './agent-contract.ts';

/** The page that an agent reads before it draws. */
export function drawingSceneAgentReference(): string {
  const { guidance, schema, example } = drawingSceneAgentContract();
  // The numbers of the closed outline are written by hand for the example's 100x80 box at
  // (240,135): [10,10] gives (200,105) and [90,70] gives (280,165). Changing that example means
  // changing them too.
  return `# Native editable drawing / 原生手绘笔画

This text is made from the drawing contract, config/contracts/drawingAnimation. Do not replace the native format with SVG paths/d, raster layers, or a new node definition.

${guidance}

Use this supplied contract directly after the bounded canvas.get; do not spend provider turns rediscovering the known built-in node through catalog/read. Update the same node once. The product reads back the committed native scene and sends it to the normal verifier; use those exact canonical receipts instead of an extra completion-only executor turn. A failed or changed readback is not completion. Preserve unrelated strokes and explicit request budgets. Use as many native strokes as the requested composition needs; this small example is format guidance, not a finished storyboard. The example below intentionally shows an open stroke, not a closed object. A generic closed outline in the same 100x80 local box is [[10,10],[90,10],[90,70],[10,70],[10,10]]; with center (240,135), rotation:0 and scale:1 it lies inside scene bounds x=200..280,y=105..165 before stroke margins.

## Valid native example

${jsonBlock(example)}

## Native path scene schema

${jsonBlock(schema)}
`;
}

/**
 * The backticks of the fence are escaped because they stand within a template literal.
 */
const jsonBlock = (value: unknown): string => `\`\`\`json\n${JSON.stringify(value, null, 2)}\n\`\`\``;
