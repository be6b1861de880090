// What a person may hand on when something does not work: states and numbers, no names of files and no secrets.
import { withoutSecretTexts } from '../../../config/contracts/values/secret-texts.ts';

export interface RuntimeDiagnostics {
  /** The state of the project's storage. */
  project: string;
  provider?: string;
  providerId?: string;
  providerState?: unknown;
  comfy?: unknown;
  director?: string;
  clip?: string;
}

export interface DiagnosticsInputs {
  projectId: string;
  runtimeDiagnostics: RuntimeDiagnostics;
  mediaDirectory: readonly { available?: unknown }[];
  generationTasks: ReadonlyMap<string, { status?: unknown }>;
}

const ACTIVE = ['queued', 'running', 'cancelling'];
const MAX_LENGTH = 800;
const HIDDEN: readonly [RegExp, string][] = [
  [/\b([a-z][a-z0-9+.-]*:\/\/)[^\s/@]+@/gi, '$1[redacted]@'],
  [/\bfile:\/\/\S+/gi, '[path]'],
  [/\b[a-z]:[\\/][^\s"'|<>]*/gi, '[path]'],
  [/\\\\[^\s"'|<>]+/g, '[path]'],
  [/(^|[\s"'(=:])\/(?:[^\s"'/:]+\/)+[^\s"':]*/g, '$1[path]'],
];

export function sanitizeDiagnosticText(value: unknown): string {
  const text = value === undefined || value === null ? '' : String(value);
  const open = withoutSecretTexts(text, '[redacted]');
  return HIDDEN.reduce((clean, [secret, place]) => clean.replace(secret, place), open).slice(0, MAX_LENGTH);
}

export function buildSanitizedDiagnosticsReport(inputs: DiagnosticsInputs) {
  const { projectId, runtimeDiagnostics: runtime, mediaDirectory, generationTasks } = inputs;
  const statuses = [...generationTasks.values()].map(({ status }) => String(status));
  const available = mediaDirectory.filter((entry) => entry.available === true).length;
  return {
    schema: 'quillion.runtime-diagnostics.v1',
    projectId,
    projectAuthority: runtime.project,
    provider: {
      route: sanitizeDiagnosticText(runtime.provider),
      routeId: sanitizeDiagnosticText(runtime.providerId),
      state: runtime.providerState,
    },
    runtimes: {
      comfy: runtime.comfy,
      director: sanitizeDiagnosticText(runtime.director),
      clip: sanitizeDiagnosticText(runtime.clip),
    },
    media: { total: mediaDirectory.length, available, missing: mediaDirectory.length - available },
    generation: {
      total: statuses.length,
      active: statuses.filter((status) => ACTIVE.includes(status)).length,
      byStatus: Object.fromEntries(
        [...new Set(statuses)]
          .sort()
          .map((status) => [status, statuses.filter((each) => each === status).length]),
      ),
    },
  };
}
