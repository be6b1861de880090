/** The policy of a ComfyUI configuration that can't be read. */
export function unavailableComfyPolicy() {
  const code = 'COMFY_CONFIGURATION_INVALID';
  // The return type never fits wherever a result is expected, so one function can serve for each
  // check. The code is the message of the error; there is no separate code property.
  const fail = (): never => {
    throw new Error(code);
  };
  // Frozen at each level, so nobody can add a workflow to the empty manifest.
  return Object.freeze({
    descriptor: Object.freeze({
      providerKind: 'comfyui-frozen',
      availability: 'unavailable',
      errorCode: code,
      updates: 'forbidden',
      installs: 'forbidden',
    }),
    manifest: Object.freeze({ schemaVersion: 1, workflows: Object.freeze({}) }),
    verifyWorkflow: fail,
    verifyWorkflowSource: fail,
    verifyProductTemplate: fail,
    verifyCompiledWorkflow: fail,
    bindSemanticValues: fail,
  });
}
