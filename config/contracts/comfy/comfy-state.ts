// What the ComfyUI is doing to which generations go.

export type ComfyStateName =
  /** Nobody said where it lies, and none runs. */
  | 'not-found'
  /** Fabrio starts it when it is needed. */
  | 'stopped'
  /** None answers at the address in the settings. */
  | 'away'
  | 'starting'
  | 'ready'
  /** It works, or loads a model. */
  | 'busy'
  /** It answers without telling its version. */
  | 'too-old';

export interface ComfyState {
  readonly state: ComfyStateName;
  readonly version?: string;
  /** Where it is asked. */
  readonly origin: string;
  /** Where the one that Fabrio starts listens. */
  readonly ownOrigin: string;
  /** Of that one; empty where there is none to start. */
  readonly folder: string;
}
