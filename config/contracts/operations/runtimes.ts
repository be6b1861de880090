// The long-lived helpers of the program, and the work that they do on this machine.
import type { LocalInferenceSnapshot } from '../models/inference-activity.ts';
import { loose, type Of, optional, record } from '../schema.ts';
import { given, nothing, perhapsGiven } from './inputs.ts';
import { answers, operation } from './operation.ts';

/**
 * Declares how helpers are asked about, made ready and let go, and how inference on this machine
 * is watched and cancelled. Each entry ties a channel and an HTTP route to a check of the input
 * and to the dotted name of the service method that does the work. Nothing runs here: whoever
 * dispatches an operation reads these declarations.
 */
const HELPER = record({ kind: loose<'comfyui' | 'agent-bridge'>() });
export type NamedHelper = Of<typeof HELPER>;
/**
 * Built from the members of HELPER, so a member added there becomes part of a lease as well as of
 * a release.
 */
const LEASE = record({
  ...HELPER.members,
  /** Products that the user is about to run: ComfyUI is made ready for them. */
  prepareProductId: optional(loose<string>()),
  prepareProductIds: optional(loose<readonly string[]>()),
});
export type HelperLease = Of<typeof LEASE>;

/**
 * With projectId 'p1' the request ends in ?projectId=p1; without one, queryOf skips the absent
 * value and the path stays bare.
 */
const ACTIVITY = record({ projectId: optional(loose<string>()) });
export type ActivityReading = Of<typeof ACTIVITY>;
const TASK = record({ taskId: loose<string>() });
export type InferenceTask = Of<typeof TASK>;

export const RUNTIMES = {
  runtimeStatus: operation({
    channel: 'runtime:status',
    route: 'GET /api/runtime/status',
    input: nothing,
    service: 'runtimeRequests.status',
  }),
  runtimeEnsure: operation({
    channel: 'runtime:ensure',
    route: 'POST /api/runtime/ensure',
    input: perhapsGiven(LEASE),
    service: 'runtimeRequests.ensure',
  }),
  runtimeRelease: operation({
    channel: 'runtime:release',
    route: 'POST /api/runtime/release',
    input: perhapsGiven(HELPER),
    service: 'runtimeRequests.release',
  }),
  localInferenceActivity: operation({
    channel: 'media:local-inference-activity',
    route: 'GET /api/media/local-inference/activity?projectId',
    input: perhapsGiven(ACTIVITY),
    answer: answers<LocalInferenceSnapshot>(),
    service: 'localInferenceActivity.read',
  }),
  localInferenceCancel: operation({
    channel: 'media:local-inference-cancel',
    route: 'POST /api/media/local-inference/cancel',
    input: given(TASK),
    service: 'localInferenceActivity.cancel',
  }),
};
