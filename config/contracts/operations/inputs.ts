// How operations check what comes from outside. The type is what callers send; the project is checked here, everything
// else where it is used.
import {
  projectIdFrom,
  requirePayload,
  requirePluginId,
  requireProjectId,
  requireProjectPayload,
} from '../identifiers.ts';
import type { JsonObject } from '../json-values.ts';

export type Input<Payload> = (value: unknown) => Payload;

export interface InProject {
  /** The default project when absent. */
  projectId?: string;
}

export interface OnCanvas extends InProject {
  /** The active canvas when absent. */
  canvasId?: string;
}

/** For operations that take nothing, whatever they are called with. */
export const nothing = (): void => undefined;

/** A record. */
export const record =
  <Payload extends object>(): Input<NoInfer<Payload>> =>
  (value) =>
    requirePayload(value) as Payload;

/** A record that names its project, or means the default one. */
export const inProject =
  <Payload extends object = JsonObject>(): Input<InProject & NoInfer<Payload>> =>
  (value) =>
    requireProjectPayload(value) as InProject & Payload;

/** A record that must name its project. */
export const inNamedProject =
  <Payload extends object = object>(): Input<{ projectId: string } & NoInfer<Payload>> =>
  (value) => {
    const payload = requirePayload(value);
    requireProjectId(payload.projectId);
    return payload as { projectId: string } & Payload;
  };

/** No record at all counts as an empty one. */
export const perhapsInProject =
  <Payload extends object = JsonObject>(): Input<InProject & NoInfer<Payload>> =>
  (value) => {
    projectIdFrom(value);
    return (value ?? {}) as InProject & Payload;
  };

export const ofPlugin =
  <Payload extends object = JsonObject>(): Input<InProject & { pluginId: string } & NoInfer<Payload>> =>
  (value) => {
    const payload = requireProjectPayload(value);
    requirePluginId(payload.pluginId);
    return payload as InProject & { pluginId: string } & Payload;
  };

/** The usual arguments of a method that needs nothing but the project. */
export const projectAlone = (input: InProject): [string] => [projectIdFrom(input)];
