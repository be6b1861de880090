/*
 * Compiles an example request with the real compiler and asks the prover how each parameter was
 * used. The helper builds the snapshot that an execution would have stored, and can damage the
 * graph before that snapshot is read from it. The cases cover a value found in the graph, one that
 * only selects a template, one merely declared as consumed, and one that was lost.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { compileComfyModelProduct } from '../comfy/compiler/compile-product.ts';
import { exampleBinding, exampleRequest } from '../comfy/compiler/example-template.ts';
import type { ControlValues } from './model-controls.ts';
import type { CapabilityProfile, ExecutionProfile, TemplateBinding } from './model-product.ts';
import { proveModelParameterConsumption } from './parameter-proofs.ts';

function prove(
  parameters: ControlValues,
  binding: TemplateBinding = {},
  spoil: (graph: never) => void = () => {},
) {
  const compiled = compileComfyModelProduct(exampleRequest({ parameters }, binding));
  // Must run before effectiveParameters are read: graph and snapshot then agree with each other,
  // and only the requested value contradicts them.
  spoil(compiled.workflowGraph as never);
  const bound = exampleBinding(binding);
  const effectiveParameters = (
    bound.parameterBindings as { controlId: string; node_id: string; parameter: string }[]
  ).map(({ controlId, node_id, parameter }) => ({
    controlId,
    node_id,
    parameter,
    value: compiled.workflowGraph[node_id]?.inputs[parameter],
  }));
  const executionProfile = {
    templateBindings: { make: bound },
    templateVariants: { make: [{ id: 'fast', when: { controlId: 'mode', equals: 'fast' }, binding: bound }] },
  } as unknown as ExecutionProfile;
  const selection = { productId: 'p', modeId: 'make', parameters };
  const snapshot = { ...selection, derived: {}, effectiveParameters };
  // An empty capability profile is enough, because this proof reads the execution profile alone.
  return proveModelParameterConsumption(
    { capabilityProfile: {} as CapabilityProfile, executionProfile },
    selection,
    { ...compiled, executionSnapshot: snapshot },
  ).map(({ controlId, consumption }) => [controlId, consumption]);
}

test('a value counts as used only where it is found', () => {
  const declared = { consumedParameters: ['mode', 'mood'] };
  // "slow" doesn't equal the variant's "fast", yet it counts as used, since a variant's condition
  // asks for that control.
  assert.deepEqual(prove({ steps: 8, mode: 'slow' }, declared), [
    ['steps', 'literal'],
    ['mode', 'template-selection'],
  ]);
  // Being listed in consumedParameters proves nothing by itself; mood has no role that could be
  // shown.
  assert.throws(() => prove({ mood: 'calm' }, declared), {
    code: 'MODEL_PARAMETER_BINDING_CONSUMPTION_UNPROVEN',
  });
  const lose = (graph: Record<string, { inputs: Record<string, unknown> }>) => {
    graph['6']!.inputs.steps = 20;
  };
  assert.throws(() => prove({ steps: 8 }, {}, lose as never), {
    code: 'MODEL_PARAMETER_BINDING_PROOF_INVALID',
  });
});
