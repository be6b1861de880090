// Which ComfyUI of this machine is used, and with which arguments it is started. Each change is made on what was read before, and
// read again afterwards.
import { failure } from '../../../../config/contracts/failure.ts';
import {
  isText,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import { oneOf, optional, type RecordOf, textUpTo } from '../../../../config/contracts/schema.ts';
import { assertLoopbackUrl } from '../../../../config/contracts/values/loopback-url.ts';
import type { LocalBackend } from '../../../backend/local-backend.ts';
import { INFERENCE_CONFIGURATION_CHANGED_EVENT } from '../../../settings/model-catalog-event.ts';
import { changing, reading } from '../method-rows.ts';

/**
 * The one mode that can be asked for: this method leads to a local ComfyUI and not away from it.
 */
const LOCAL = 'local-comfyui';
/** Of the ComfyUI that Fabrio starts itself. */
const MANAGED_ADDRESS = /^http:\/\/(?:127\.0\.0\.1|localhost):18188\/?$/;
/**
 * Sent as the text of the failure, so that the model looks for a candidate and does not take it
 * for a lack of rights.
 */
const CANDIDATE_REQUIRED =
  'COMFY_ROOT_CANDIDATE_REQUIRED: Read backend.connection and pass a verified candidate root; this is a missing configuration value, not a permission denial.';

/**
 * A call with launchArgs changes the arguments, one without them the folder and the address.
 * expectedMode belongs to both.
 */
const CONFIGURATION = {
  mode: oneOf(LOCAL),
  expectedMode: textUpTo(80),
  root: optional(textUpTo(1024, 1)),
  localComfyUrl: optional(textUpTo(400, 1)),
  launchArgs: optional(textUpTo(4096)),
  expectedLaunchArgs: optional(textUpTo(4096)),
};
type Wanted = RecordOf<typeof CONFIGURATION>;

interface Candidate {
  readonly root: string;
  readonly source: string;
}

/**
 * Neither read depends on the other, so they run at once, and a failure of either fails the whole.
 * Candidates without a text for both root and source are left out.
 */
async function readConnection({ comfyConnectionRead, comfyManagedRootRead }: LocalBackend) {
  const [connection, managed] = await Promise.all([comfyConnectionRead(), comfyManagedRootRead()]);
  const { root, candidates } = objectOf(managed);
  const known = listOf(candidates)
    .map(objectOf)
    .flatMap((each): Candidate[] =>
      isText(each.root) && isText(each.source) ? [{ root: each.root, source: each.source }] : [],
    );
  const { inferenceServiceMode: mode, localComfyUrl = '', serviceId, configured } = connection;
  return { mode, localComfyUrl, serviceId, configured, managedRoot: textOf(root), candidates: known };
}

/**
 * Adds the launch arguments, which are read apart, and makes configured a plain boolean. The
 * arguments told are those stored; they count from the next managed start.
 */
async function connectionOf(backend: LocalBackend): Promise<JsonObject> {
  const { configured, ...connection } = await readConnection(backend);
  const launch = objectOf(await backend.comfyLaunchArgsRead());
  return {
    ...connection,
    configured: configured === true,
    launchArgs: launch.text,
    launchArgsEffectiveAt: 'next-managed-start',
  };
}

type Connection = Awaited<ReturnType<typeof readConnection>>;

/**
 * Compares, writes and reads again. The expected text goes along with the write as well, because
 * the stored one can change after the comparison here.
 */
async function changeArguments(
  backend: LocalBackend,
  { launchArgs, expectedLaunchArgs, root, localComfyUrl }: Wanted,
  now: Connection,
): Promise<JsonObject> {
  // An empty text is a value like any other and passes; only a missing one is refused.
  if (launchArgs === undefined || expectedLaunchArgs === undefined) {
    throw failure('COMFY_LAUNCH_ARGS_EXPECTED_VALUE_REQUIRED');
  }
  const isManaged =
    root === undefined &&
    localComfyUrl === undefined &&
    now.mode === LOCAL &&
    now.managedRoot !== '' &&
    MANAGED_ADDRESS.test(now.localComfyUrl);
  if (!isManaged) throw failure('COMFY_LAUNCH_ARGS_REQUIRE_MANAGED_CONNECTION');
  const { comfyLaunchArgsRead: read, comfyLaunchArgsWrite: write } = backend;
  const textNow = async () => objectOf(await read()).text;
  if ((await textNow()) !== expectedLaunchArgs) throw failure('COMFY_LAUNCH_ARGS_CHANGED_RECHECK');
  const written = objectOf(await write({ text: launchArgs, expectedText: expectedLaunchArgs })).text;
  const stored = await textNow();
  // The text read back is held against what the write answered, not against launchArgs, so a text
  // that was tidied while being written is no mismatch.
  if (written !== stored) throw failure('COMFY_LAUNCH_ARGS_READBACK_MISMATCH');
  const { mode, managedRoot } = now;
  const launchArgsEffectiveAt = 'next-managed-start';
  return { mode, managedRoot, launchArgs: stored, launchArgsEffectiveAt, persisted: true };
}

/** One folder is written in many ways, on Windows in letters of any size. */
function comparable(root: string): string {
  // d:\comfy one\ becomes d:/comfy one. The lookbehind lets the match begin only at the first
  // slash of the closing run, so the run goes as a whole.
  const plain = root
    .trim()
    .replaceAll('\\', '/')
    .replace(/(?<!\/)\/+$/, '');
  // Only paths with a drive letter or of a network share lose their capitals. /Data and /data
  // remain two folders.
  return /^(?:[A-Za-z]:\/|\/\/)/.test(plain) ? plain.toLowerCase() : plain;
}

/**
 * Gives the candidate itself and not the wanted text, so what is written has the spelling under
 * which the folder was found.
 */
function chosenCandidate({ root }: Wanted, { candidates, managedRoot }: Connection): Candidate {
  const named = (wanted: string) => candidates.find((each) => comparable(each.root) === comparable(wanted));
  const only = candidates.length === 1 ? candidates[0] : undefined;
  // A named folder must be among the candidates, with nothing to fall back on. Without a name, or
  // with a blank one, it is the managed folder if that was found, else the only candidate there
  // is.
  const chosen = root?.trim() ? named(root) : (named(managedRoot) ?? only);
  if (chosen) return chosen;
  // Nothing found and no clear choice are told apart, as the first is solved in the settings and
  // the second by naming a root.
  if (candidates.length === 0) throw failure('COMFY_ROOT_NOT_DISCOVERED_ADD_IN_SETTINGS');
  throw failure('COMFY_ROOT_CANDIDATE_REQUIRED', { text: CANDIDATE_REQUIRED });
}

/**
 * A missing or blank address means the present one, which has to pass the same check. The reason
 * of a refusal is kept as its cause.
 */
function addressOf({ localComfyUrl }: Wanted, now: Connection): string {
  try {
    return assertLoopbackUrl(localComfyUrl?.trim() || now.localComfyUrl);
  } catch (cause) {
    throw failure('COMFY_LOCAL_URL_UNSUPPORTED', {}, { cause });
  }
}

/**
 * Folder and address are settled before the first write, so a refusal of either leaves everything
 * as it was.
 */
async function changeRoot(backend: LocalBackend, params: Wanted, now: Connection): Promise<JsonObject> {
  const { root, source } = chosenCandidate(params, now);
  const localComfyUrl = addressOf(params, now);
  const writeRoot = backend.comfyManagedRootWrite;
  const written = objectOf(await writeRoot({ root }));
  try {
    // From here on a failure puts the old folder back. The write itself stands before the try, so
    // its own error goes out directly.
    if (written.root !== root) throw failure('COMFY_ROOT_WRITE_MISMATCH');
    await backend.comfyConnectionWrite({ inferenceServiceMode: LOCAL, localComfyUrl });
    const stored = await readConnection(backend);
    // All three must be as asked for, in a new read of both sources.
    const isStored =
      stored.mode === LOCAL && stored.localComfyUrl === localComfyUrl && stored.managedRoot === root;
    if (!isStored) throw failure('COMFY_CONNECTION_READBACK_MISMATCH');
    const detail = { inferenceServiceMode: LOCAL, localComfyUrl, comfyuiManagedRoot: root };
    // Sent only after the read-back, so listeners hear of no change that has failed it.
    window.dispatchEvent(new CustomEvent(INFERENCE_CONFIGURATION_CHANGED_EVENT, { detail }));
    const { serviceId } = stored;
    return { mode: LOCAL, localComfyUrl, managedRoot: root, serviceId, source, persisted: true };
  } catch (error) {
    // If putting it back fails too, that is swallowed, and the caller gets the error that started
    // it.
    await writeRoot({ root: now.managedRoot }).catch(() => {});
    throw error;
  }
}

/** Where the call names no folder or address, it means those that are found. */
async function toldChange(params: Wanted, backend: LocalBackend) {
  // For arguments nothing is looked up and no targets are given.
  if (params.launchArgs !== undefined) return {};
  const now = await readConnection(backend);
  // The same choices as in changeRoot, so a folder or address that would be refused there already
  // throws here.
  const told = [params.mode, chosenCandidate(params, now).root, addressOf(params, now)];
  return { targets: told.map((title, at) => ({ id: String(at), title })) };
}

async function configure(backend: LocalBackend, params: Wanted): Promise<JsonObject> {
  const now = await readConnection(backend);
  // The mode must still be the one the caller has read; otherwise its choice rests on an older
  // connection.
  if (params.expectedMode !== now.mode) throw failure('COMFY_CONNECTION_CHANGED_RECHECK');
  // Empty launchArgs count as given and go to changeArguments. An expectedLaunchArgs alone does
  // not lead there.
  return (params.launchArgs === undefined ? changeRoot : changeArguments)(backend, params, now);
}

export const CONNECTION_METHODS = [
  reading({
    method: 'backend.connection',
    description:
      'Read which ComfyUI of this machine is used: mode, address, folder, other folders that were found, and launch arguments.',
    read: (_, { backend }) => connectionOf(backend),
  }),
  changing({
    method: 'backend.configure',
    description:
      'Use another ComfyUI of this machine, or start the managed one with other arguments. Read backend.connection first: expectedMode and expectedLaunchArgs are what it has answered, root is one of its candidates.',
    parameters: CONFIGURATION,
    shown: (wanted, { backend }) => toldChange(wanted, backend),
    change: (wanted, { backend }) => configure(backend, wanted),
  }),
];
