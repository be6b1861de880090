// The keys that this process was handed in its environment. Every program that it starts would inherit them there, so they
// leave it at the start, and whoever needs one finds it here.

/** Of language services, of connectors, of a ComfyUI behind a proxy, and this program's own tokens. */
const KEY_NAME = /^(?:(?:QUILLION|FABRIO)_[A-Z0-9_]*(?:KEY|TOKEN|SECRET|PASSWORD)|COMFY_PROXY_[A-Z0-9_]+)$/;

const keys: NodeJS.ProcessEnv = {};

/** Call it before anything is started. `others` are variables that hold a key, whatever their name. */
export function takeKeysFromEnvironment(others: readonly string[]): void {
  for (const name of Object.keys(process.env)) {
    if (!KEY_NAME.test(name) && !others.includes(name)) continue;
    keys[name] = process.env[name];
    delete process.env[name];
  }
}

/** For this process only: no program is started with it. */
export const environmentWithKeys = (): NodeJS.ProcessEnv => ({ ...process.env, ...keys });

export function forgetKey(name: string): void {
  delete keys[name];
  delete process.env[name];
}
