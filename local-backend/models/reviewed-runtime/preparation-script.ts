// Runs the script that unpacks and inspects a reviewed ComfyUI, in the interpreter that it will use itself.
import { failure } from '../../../config/contracts/failure.ts';
import { isObject, type JsonObject } from '../../../config/contracts/json-values.ts';
import { runCaptured } from '../../processes/captured-run.ts';

const TIMEOUT_MS = 120_000;
const MAX_OUTPUT_BYTES = 64 * 1024 ** 2;
const TOLD_CHARACTERS = 8192;

/** What the script says in its last line. */
export async function runPreparationPython(
  interpreter: string,
  args: readonly string[],
): Promise<JsonObject> {
  const { stdout, stderr, exit, endedBy } = await runCaptured(interpreter, ['-s', ...args], {
    timeout: TIMEOUT_MS,
    maxBytes: MAX_OUTPUT_BYTES,
    env: { ...process.env, PYTHONDONTWRITEBYTECODE: '1', PYTHONUTF8: '1', PYTHONIOENCODING: 'utf-8' },
  });
  if (endedBy === 'timeout') throw failure('COMFY_RUNTIME_PREPARATION_TIMEOUT');
  if (exit.error) throw exit.error;
  if (exit.code !== 0) {
    throw failure(`COMFY_RUNTIME_PREPARATION_FAILED:${stderr.slice(-TOLD_CHARACTERS).trim()}`);
  }
  const last = stdout.toString('utf8').trim().split(/\r?\n/).at(-1) ?? '';
  try {
    const answer: unknown = JSON.parse(last);
    if (isObject(answer)) return answer;
  } catch {
    // Progress, or the end of a text that was cut.
  }
  throw failure('COMFY_RUNTIME_PREPARATION_RECEIPT_INVALID');
}
