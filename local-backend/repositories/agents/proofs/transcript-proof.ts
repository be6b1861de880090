// The proof of a transcript: a text card and a subtitle file that belong to this very recording, heard in this way by this model.
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import {
  isDigest,
  isNonEmptyText,
  isText,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../../config/contracts/json-values.ts';
import {
  audioTranscriptionSettings,
  legacyAsrEvidence,
} from '../../../../config/contracts/media/audio-transcription.ts';
import tools from '../../../../config/media-tools.json' with { type: 'json' };
import { hashFile } from '../../../files/file-identity.ts';
import {
  type ActionClaim,
  assetIdOf,
  assetOf,
  isDerived,
  isLive,
  nodeOf,
  provenBy,
  sameNumber,
  toolSettingsOf,
} from './action-claim.ts';

const ACTION = 'audio.transcribe';
const METHODS = ['audio.edit', ACTION];
const SOURCE = 'local-audio-transcription';
/**
 * 8,388,608 bytes for each of the two text files, compared with the size on record before either
 * is read.
 */
const MAX_TEXT_BYTES = 8 * 1024 ** 2;
/**
 * Counted in characters of the string, not in bytes. It limits only the words that the response
 * repeats, not those on the card.
 */
const SHOWN_TEXT = 12_000;
const GENERAL_RECOGNISER = 'whisper-cpu';

/**
 * The first value has to be a text that isn't empty. Without that, members missing on all sides
 * would count as agreeing.
 */
const allAre = (value: unknown, ...given: readonly unknown[]): boolean =>
  isNonEmptyText(value) && given.every((each) => each === value);
/**
 * Looks in one direction only: further members of the record don't matter. A member expected as
 * undefined has to be absent or undefined there.
 */
const hasMembers = (record: unknown, members: JsonObject): boolean =>
  Object.entries(members).every(([name, value]) => objectOf(record)[name] === value);

/** Entries from before recognisers were recorded mean the model that was released with theirs. */
function isModelKnown({ engine: recorded, modelSha256: named }: JsonObject, shown: JsonObject): boolean {
  const { engine, modelSha256 } = shown;
  // Once an engine is on record, engine and model must both match exactly, and the released models
  // no longer count.
  if (recorded !== undefined) return recorded === engine && named === modelSha256;
  // Only own names of the table are looked up, so that an engine called "constructor" finds
  // nothing. The answer is then false, which equals no digest.
  const released =
    engine === GENERAL_RECOGNISER
      ? tools.subtitles.model.sha256
      : Object.hasOwn(legacyAsrEvidence, String(engine)) && legacyAsrEvidence[String(engine)];
  // An old entry may leave the model out, but one that it does name has to be the same. With an
  // empty payload, whisper-cpu passes only with the digest listed in the media tools.
  return modelSha256 === released && (named === undefined || named === modelSha256);
}

/**
 * Goes from cheap to costly: what the records say of each other, then the assets, then the bytes
 * on disk. A transcript that was made before passes through the same checks, with a stricter one
 * for its ledger entry.
 */
export const audioTranscriptionEvidence = provenBy((claim) => {
  const { action, params, result, ledgerId } = claim;
  const row = claim.ledger();
  const response = objectOf(result.response);
  const payload = row?.payload ?? {};
  // The request has the first word on the source. The result must still name the same node, as is
  // checked with the canvas below.
  const sourceNodeId = params.sourceNodeId ?? result.sourceNodeId;
  const [source, target] = [nodeOf(claim, sourceNodeId), nodeOf(claim, result.nodeId)];
  const shown = objectOf(target?.data);
  const isReuse = response.reused === true;
  // Ties request, result, response and ledger entry to one action. Only the request may leave out
  // its action id, which then counts as this action.
  const isOwn =
    METHODS.includes(action.method) &&
    allAre(ACTION, params.actionId ?? ACTION, result.actionId, response.actionId) &&
    result.backend === 'native-runtime' &&
    response.kind === 'file' &&
    response.mimeType === 'text/plain' &&
    row?.action === (isReuse ? `${ACTION}.reuse` : ACTION) &&
    sameNumber(row.revision, result.canonicalRevision) &&
    response.revision === result.canonicalRevision &&
    response.ledgerId === ledgerId &&
    result.ledgerId === ledgerId;
  // Follows each id through all that mention it: source and card, the text asset, the subtitles.
  // The card must also be derived from the source in the document of the claim.
  const isOnCanvas =
    source !== undefined &&
    target?.type === 'text' &&
    allAre(source.id, result.sourceNodeId, payload.sourceNodeId) &&
    allAre(target.id, payload.nodeId, response.nodeId) &&
    allAre(result.assetId, payload.assetId, response.assetId, shown.assetId) &&
    allAre(payload.srtAssetId, shown.transcriptSrtAssetId) &&
    isDerived(claim.document(), source.id, target.id);
  // Also assures that both nodes exist before their members are used below.
  if (!isOwn || !isOnCanvas) return false;

  const audio = assetOf(claim, assetIdOf(source));
  const text = assetOf(claim, result.assetId);
  const subtitles = assetOf(claim, payload.srtAssetId);
  // A hidden asset is no evidence, even if it is live.
  const isShown = (asset: JsonObject | undefined): asset is JsonObject => isLive(asset) && !asset.hidden;
  if (!isShown(audio) || !isShown(text) || !isShown(subtitles)) return false;
  // Taken from the card, and so only a claim until ledger, files and response have confirmed it.
  const { engine, modelSha256 } = objectOf(shown.transcription);
  const recipe = audioTranscriptionSettings(toolSettingsOf(claim), true);
  // Has to keep this order of members, since the id of the card is a hash of its JSON text. The
  // recipe stands before the model.
  const identity = {
    sourceNodeId: source.id,
    sourceAssetId: audio.assetId,
    sourceSha256: audio.sha256,
    ...recipe,
    modelSha256,
  };
  const key = createHash('sha256').update(JSON.stringify(identity)).digest('hex').slice(0, 24);
  const { recognizer, sourceDialect } = recipe;
  // Recogniser and dialect are named even where the recipe has none. They are then expected as
  // undefined, so evidence that mentions one is refused.
  const told = { source: SOURCE, engine, ...identity, recognizer, sourceDialect };
  // The same account has to stand on the card, on both files and in the response. A new transcript
  // needs only the source asset in its ledger entry, while a reused one needs the full identity
  // there and the digests of both files.
  const isIdentified =
    audio.kind === 'audio' &&
    [text, subtitles].every(({ kind }) => kind === 'file') &&
    text.mimeType === 'text/plain' &&
    subtitles.mimeType === 'application/x-subrip' &&
    allAre(text.artifactPath, result.outputPath, response.outputPath) &&
    (isReuse || payload.sourceAssetId === audio.assetId) &&
    isText(engine) &&
    isDigest(modelSha256) &&
    (recipe.recognizer ?? engine) === engine &&
    isModelKnown(payload, { engine, modelSha256 }) &&
    target.id === `transcript_${key}` &&
    [shown.transcription, text.provenance, subtitles.provenance, response.transcription].every((each) =>
      hasMembers(each, told),
    ) &&
    (!isReuse ||
      hasMembers(payload, { ...identity, transcriptSha256: text.sha256, srtSha256: subtitles.sha256 }));
  return (
    isIdentified &&
    areAnswered(response, claim, [text, subtitles]) &&
    isHeard(shown, response, audio, text, subtitles)
  );
});

function areAnswered(
  { outputs, nodeId }: JsonObject,
  { ledgerId, result }: ActionClaim,
  [text, subtitles]: readonly [JsonObject, JsonObject],
): boolean {
  const written = { ledgerId, revision: result.canonicalRevision };
  const answered = listOf(outputs);
  // Two outputs and one match for each file: their MIME types differ, so they are two assets and
  // no third can be slipped in. Both must carry the ledger entry and revision of this action.
  return (
    answered.length === 2 &&
    answered.some((each) => hasMembers(each, { nodeId, assetId: text.assetId, ...written })) &&
    answered.some((each) => hasMembers(each, { assetId: subtitles.assetId, attachment: true, ...written }))
  );
}

/** The files still hold what was heard. */
function isHeard(
  shown: JsonObject,
  response: JsonObject,
  audio: JsonObject,
  text: JsonObject,
  subtitles: JsonObject,
): boolean {
  const isSmall = [text, subtitles].every(({ size }) => Number(size) <= MAX_TEXT_BYTES);
  // Hashes the file as it is on disk now, since the digest on record says nothing of later
  // changes.
  const isWhole = ({ artifactPath, sha256 }: JsonObject) => hashFile(String(artifactPath)).sha256 === sha256;
  // The size is looked at first, so that text files recorded as too large are never hashed. The
  // recording has no such limit.
  if (!isSmall || ![audio, text, subtitles].every(isWhole)) return false;
  const words = readFileSync(String(text.artifactPath), 'utf8');
  // Of 15,000 characters the response repeats the first 12,000, but whether the card was edited is
  // judged by all of them.
  return (
    response.sha256 === text.sha256 &&
    objectOf(shown.transcription).transcriptSha256 === text.sha256 &&
    hasMembers(response.transcription, {
      text: words.slice(0, SHOWN_TEXT),
      textNodeEdited: shown.text !== words,
    })
  );
}
