// The long-lived helpers of the program, and the work that they do on this machine.
import type { LocalInferenceSnapshot } from '../models/inference-activity.ts';
import { nothing } from './inputs.ts';
import { answers, operation } from './operation.ts';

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
    service: 'runtimeRequests.ensure',
  }),
  runtimeRelease: operation({
    channel: 'runtime:release',
    route: 'POST /api/runtime/release',
    service: 'runtimeRequests.release',
  }),
  localInferenceActivity: operation({
    channel: 'media:local-inference-activity',
    route: 'GET /api/media/local-inference/activity?projectId',
    answer: answers<LocalInferenceSnapshot>(),
    service: 'localInferenceActivity.read',
  }),
  localInferenceCancel: operation({
    channel: 'media:local-inference-cancel',
    route: 'POST /api/media/local-inference/cancel',
    service: 'localInferenceActivity.cancel',
  }),
};
