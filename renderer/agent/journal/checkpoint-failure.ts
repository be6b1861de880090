// Why the project hasn't taken a step of a request: enough to find the fault by, and nothing that is private.
import type {
  AgentControllerRun,
  CheckpointFailure,
} from '../../../config/contracts/agents/controller-runs.ts';
import { failureOf, messageOf } from '../../../config/contracts/failure.ts';
import { withoutSecretTexts } from '../../../config/contracts/values/secret-texts.ts';

export const CHECKPOINT_FAILED = 'AGENT_CONTROLLER_CHECKPOINT_FAILED';

const KNOWN =
  /\b(?:(?:AGENT_CONTROLLER_|agent_session_|agent_sequence_|SQLITE_|HTTP_)\w+|(?:EACCES|EPERM|ENOSPC|ENOENT|EIO|EBUSY|DataCloneError)\b)/i;
const MAX_CODE = 128;
const MAX_READ = 4096;
const MAX_CAUSE = 512;
const PATH = '[local-path]';
const HIDDEN: readonly (readonly [RegExp, string])[] = [
  [/https?:\/\/[^\s"'<>]+/gi, '[url]'],
  [/\b[a-z]:[\\/][^\r\n"'<>]*/gi, PATH],
  [/\\\\[\w.-]+\\[^\r\n"'<>]*/g, PATH],
  [/\/(?:home|Users|tmp|var|mnt)\/[^\r\n"'<>]*/g, PATH],
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they would break the line that this ends up in.
  [/[\u0000-\u001f\u007f]/g, ' '],
];

/** In bytes as it is written; -1 for what can't be. */
export function writtenSize(value: unknown): number {
  try {
    const text = JSON.stringify(value) as string | undefined;
    return text === undefined ? -1 : new TextEncoder().encode(text).length;
  } catch {
    return -1;
  }
}

export function checkpointFailure(run: AgentControllerRun, error: unknown): CheckpointFailure {
  const { events, toolResults = [], ...metadata } = run;
  const message = messageOf(error);
  const code = KNOWN.exec(`${failureOf(error).code} ${message}`)?.[0] ?? 'CHECKPOINT_PERSISTENCE_ERROR';
  const details = {
    snapshotBytes: writtenSize(run),
    metadataBytes: writtenSize(metadata),
    eventBytes: writtenSize(events.at(-1)),
    toolCount: toolResults.length,
    eventCount: events.length,
    cause: publicCause(message),
  };
  return {
    code: CHECKPOINT_FAILED,
    sequence: run.sequence,
    diagnosticCode: code.slice(0, MAX_CODE),
    diagnosticDetails: Object.entries(details)
      .map(([name, value]) => `${name}=${value}`)
      .join(';'),
  };
}

const publicCause = (message: string): string =>
  HIDDEN.reduce(
    (text, [found, instead]) => text.replace(found, instead),
    withoutSecretTexts(message.slice(0, MAX_READ), '[redacted]'),
  ).slice(0, MAX_CAUSE);
