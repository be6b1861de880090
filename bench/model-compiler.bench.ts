// What it costs to make the graph of a run from a large template, and to check it, against copying it as JSON.
import { inspectPromptInputs } from '../config/contracts/comfy/comfy-input-constraints.ts';
import { compileComfyModelProduct } from '../config/contracts/comfy/compiler/compile-product.ts';
import { exampleRequest, exampleTemplate } from '../config/contracts/comfy/compiler/example-template.ts';
import type { ComfyPromptGraph } from '../config/contracts/comfy/prompt-graph.ts';

/**
 * Graphs of about 500 and 2000 nodes are built by repeating the example template, and copying,
 * compiling and checking are timed on each. Graph and request are made once per size, outside the
 * clock, so every round works on the same input. The copy as JSON is the yardstick for the large
 * graph, and the small one shows how compiling grows with size.
 */
const ROUNDS = 101;

/** Copies of the template side by side; the first is the one that the binding knows. */
function templateOf(count: number): ComfyPromptGraph {
  const one = Object.entries(exampleTemplate());
  // Rounded up to whole copies, so the graph may be a little larger than asked: a template of 7
  // nodes would give 72 copies, 504 nodes, for 500.
  const copies = Array.from({ length: Math.ceil(count / one.length) }, (_, copy) => {
    // Copy 2 turns id 7 into 2007. Without the padding, id 12 in copy 1 and id 2 in copy 11 would
    // both become 112, and one node would replace the other.
    const idOf = (id: string) => (copy === 0 ? id : `${copy}${id.padStart(3, '0')}`);
    return one.map(([id, { class_type, inputs }]) => {
      // An array is a link to another node's output. Its id is moved like the node ids, so each
      // copy links within itself; plain values stay as they are.
      const moved = Object.entries(inputs).map(([name, value]) =>
        Array.isArray(value) ? [name, [idOf(String(value[0])), value[1]]] : [name, value],
      );
      return [idOf(id), { class_type, inputs: Object.fromEntries(moved) }];
    });
  });
  return Object.fromEntries(copies.flat());
}

/**
 * Derived from the template, so each class and input in the graphs is declared. Links become ANY,
 * numbers FLOAT and the rest STRING. Where a class occurs more than once, its last node decides.
 */
const CATALOGUE = Object.fromEntries(
  Object.values(exampleTemplate()).map(({ class_type, inputs }) => [
    class_type,
    {
      input: {
        required: Object.fromEntries(
          Object.entries(inputs).map(([name, value]) => [
            name,
            Array.isArray(value) ? ['ANY', {}] : [typeof value === 'number' ? 'FLOAT' : 'STRING', {}],
          ]),
        ),
      },
      output: ['ANY', 'ANY', 'ANY'],
    },
  ]),
);

const [small, large] = [500, 2000].map((count) => {
  const graph = templateOf(count);
  const request = exampleRequest({}, {}, graph);
  return {
    copy: median(() => JSON.parse(JSON.stringify(graph))),
    compile: median(() => compileComfyModelProduct(request)),
    check: median(() => inspectPromptInputs(graph, CATALOGUE as never)),
  };
}) as [Measured, Measured];

// Four times the nodes may take at most five times as long, which leaves a quarter above linear
// growth.
console.log(
  `compiling a template of 2000 nodes takes ${(large.compile / large.copy).toFixed(2)} times as long as copying it as JSON` +
    ` (${large.compile.toFixed(2)} ms to ${large.copy.toFixed(2)} ms; at most 3), and ${(large.compile / small.compile).toFixed(1)}` +
    ` times as long as one of 500 (at most 5); checking it takes ${(large.check / large.copy).toFixed(2)} times the copy (at most 2)`,
);

interface Measured {
  readonly copy: number;
  readonly compile: number;
  readonly check: number;
}

/**
 * Only for synchronous work, as a promise would be timed just until it is returned. Of the 101
 * sorted times, index 50 is the exact middle.
 */
function median(work: () => unknown): number {
  const times = Array.from({ length: ROUNDS }, () => {
    const start = performance.now();
    work();
    return performance.now() - start;
  });
  return times.sort((one, other) => one - other)[ROUNDS >> 1]!;
}
