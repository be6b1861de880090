// What stands in for the services that are not part of the program yet, so that routes and handlers keep their final
// form: each operation fails with the service's own code.

/** Every operation of the stand-in throws the code. */
export function unavailableService<Service extends object>(code: string): Service {
  const operation = () => {
    throw Object.assign(new Error(code), { code });
  };
  return new Proxy({} as Service, {
    // An object with a `then` would be awaited, and one with a `dispose` has something to close.
    get: (_, name) =>
      typeof name === 'symbol' || name === 'then' || name === 'dispose' ? undefined : operation,
  });
}

/** "pluginService" fails with "PLUGIN_SERVICE_UNAVAILABLE". */
export function unavailableCode(member: string): string {
  return `${member.replaceAll(/[A-Z]/g, (letter) => `_${letter}`).toUpperCase()}_UNAVAILABLE`;
}

/** The policy of a ComfyUI configuration that can't be read. */
export function unavailableComfyPolicy() {
  const code = 'COMFY_CONFIGURATION_INVALID';
  const fail = (): never => {
    throw new Error(code);
  };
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
    verifyProductTemplate: fail,
    verifyCompiledWorkflow: fail,
    bindSemanticValues: fail,
  });
}
