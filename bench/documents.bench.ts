// Validating a document against merely serialising it, and ten times the nodes against a tenth of them.
import { requireDocument } from '../config/canvas-model/document/document-validator.ts';

const ROUNDS = 9;

/** About 450 bytes a node: cards of several kinds in nested groups, joined in a row. */
function documentOf(count: number) {
  const nodes = Array.from({ length: count }, (_, index) => {
    const isGroup = index % 10 === 0;
    const slot = {
      id: `s${index}`,
      status: 'ready',
      assetId: `asset:${index}`,
      url: `file:///p/${index}.png`,
    };
    return {
      id: `n${index}`,
      type: isGroup ? 'group' : 'image',
      position: { x: index * 10, y: index % 100 },
      size: { width: 320, height: 180 },
      positionsByMode: { freeform: { x: index * 10, y: index % 100 } },
      parentId: index === 0 ? undefined : `n${Math.floor((index - 1) / 10) * 10}`,
      data: isGroup
        ? { title: `Group ${index}`, color: '#888' }
        : {
            status: 'ready',
            assetId: `asset:${index}`,
            name: `画面 ${index}`,
            prompt: 'calm '.repeat(20),
            slots: [slot],
          },
    };
  });
  const edges = nodes.slice(1).map((node, index) => ({
    id: `e${index}`,
    sourceNodeId: nodes[index]!.id,
    targetNodeId: node.id,
    sourcePortId: 'canvas-source',
    targetPortId: 'canvas-target',
  }));
  return { version: 10, nodes, edges };
}

function median(times: number[]): number {
  return times.toSorted((a, b) => a - b)[Math.floor(times.length / 2)]!;
}

/** The runs take turns, so that whatever else the machine does falls on all of them. */
function measure(runs: (() => unknown)[]): number[] {
  const times = runs.map(() => [] as number[]);
  for (let round = 0; round <= ROUNDS; round += 1) {
    for (const [index, run] of runs.entries()) {
      const start = performance.now();
      run();
      // The first round only warms up.
      if (round > 0) times[index]!.push(performance.now() - start);
    }
  }
  return times.map(median);
}

const large = documentOf(75_000);
const megabytes = Math.round(JSON.stringify(large).length / 1e6);
const [validated, serialised] = measure([() => requireDocument(large), () => JSON.stringify(large)]) as [
  number,
  number,
];
console.log(
  `validating ${megabytes} MB takes ${(validated / serialised).toFixed(2)} times as long as serialising it` +
    ` (${validated.toFixed(0)} ms to ${serialised.toFixed(0)} ms; aim at most 2)`,
);

// At sizes that the processor's caches hold: beyond them each node costs more, to whatever reads it. Ten small documents
// need as much memory as the large one.
const canvas = documentOf(4000);
const tenths = Array.from({ length: 10 }, () => documentOf(400));
const [whole, inTenths] = measure([() => requireDocument(canvas), () => tenths.forEach(requireDocument)]) as [
  number,
  number,
];
console.log(
  `ten times the nodes take ${((10 * whole) / inTenths).toFixed(1)} times as long` +
    ` (${whole.toFixed(1)} ms to ${(inTenths / 10).toFixed(2)} ms; aim at most 12)`,
);
