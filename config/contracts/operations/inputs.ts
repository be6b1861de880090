// How operations check what comes from outside: by a schema, from which follows what callers send and services get.
import { failure } from '../failure.ts';
import {
  PROJECT_ID,
  projectIdFrom,
  requirePayload,
  requirePluginId,
  requireProjectId,
  requireProjectPayload,
} from '../identifiers.ts';
import { coded, holds, loose, optional, type RecordOf, type Schema, textLike } from '../schema.ts';

/** An object, since of a function TypeScript would infer the type too late for the operation's other members. */
export interface Check<Payload> {
  /** Answers what came from outside, or throws. */
  from(value: unknown): Payload;
}

export const IN_PROJECT = {
  /** The default project when absent. Checked before the other members. */
  projectId: optional(loose<string>()),
};

export const ON_CANVAS = {
  ...IN_PROJECT,
  /** The active canvas when absent. */
  canvasId: optional(coded('canvas_id_invalid', textLike(PROJECT_ID))),
};

export type InProject = RecordOf<typeof IN_PROJECT>;
export type OnCanvas = RecordOf<typeof ON_CANVAS>;

/** For operations that take nothing, whatever they are called with. */
export const nothing: Check<void> = { from: () => undefined };

/**
 * A record of no project. Where its schema is `loose`, the callers alone are told what to send: then a check that depends on
 * more than the record stands with whoever carries the operation out.
 */
export const given = <Payload extends object>(schema: Schema<Payload>): Check<Payload> => ({
  from: (value) => checked(schema, requirePayload(value)),
});

/** The same, where no record at all counts as an empty one. */
export const perhapsGiven = <Payload extends object>(schema: Schema<Payload>): Check<Payload> => ({
  from: (value) => checked(schema, value ?? {}),
});

/** A record that names its project, or means the default one. */
export const inProject = <Payload extends object>(schema: Schema<Payload>): Check<InProject & Payload> => ({
  from: (value) => checked(schema, requireProjectPayload(value)),
});

/** A record that must name its project. */
export const inNamedProject = <Payload extends object>(
  schema: Schema<Payload>,
): Check<{ projectId: string } & Payload> => ({
  from(value) {
    const payload = requirePayload(value);
    const projectId = requireProjectId(payload.projectId);
    return checked(schema, payload) as { projectId: typeof projectId } & Payload;
  },
});

/** No record at all counts as an empty one. */
export const perhapsInProject = <Payload extends object>(
  schema: Schema<Payload>,
): Check<InProject & Payload> => ({
  from(value) {
    projectIdFrom(value);
    return checked(schema, value ?? {});
  },
});

export const ofPlugin = <Payload extends object>(
  schema: Schema<Payload>,
): Check<InProject & { pluginId: string } & Payload> => ({
  from(value) {
    const payload = requireProjectPayload(value);
    const pluginId = requirePluginId(payload.pluginId);
    return checked(schema, payload) as { pluginId: typeof pluginId } & Payload;
  },
});

/** The usual arguments of a method that needs nothing but the project. */
export const projectAlone = (input: InProject): [string] => [projectIdFrom(input)];

/** Callers get the code of the member at fault. */
function checked<Payload>(schema: Schema<Payload>, payload: unknown): Payload {
  if (holds(schema, payload)) return payload;
  throw failure(schema.fault?.(payload) ?? 'project_authority_payload_invalid');
}
