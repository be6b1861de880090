// Finds the verdict in what a verifier has said, and tells him where it can't be read.
import { FINAL_VERDICT_MEMBERS } from '../../../../config/contracts/agents/final-verdict.ts';
import { parseWholeJsonObject } from '../../../../config/contracts/agents/whole-json.ts';
import { messageOf } from '../../../../config/contracts/failure.ts';
import { isBoolean, isNonBlank, isObject, objectOf } from '../../../../config/contracts/json-values.ts';

/**
 * Holds only where one fence wraps the whole reply: the anchors make the lazy body run on to the
 * last three backticks, so backticks inside the text of the verdict don't end it early.
 */
const FENCED = /^```(?:json)?\n?([\s\S]*?)\n?```$/i;
const SHOWN = 50;

/** The first object in a reply, or what keeps it from being read. */
export function finalJsonDiagnostic(reply: string): { value: object | null; diagnostic: string } {
  const text = reply.trim();
  const content = FENCED.exec(text)?.[1] ?? text;
  const start = content.indexOf('{');
  if (start < 0) return { value: null, diagnostic: 'No JSON object was supplied.' };
  // Words behind the object are cut off here and don't spoil the parse; formFault asks about them
  // apart, with the whole reply.
  const candidate = balancedObject(content.slice(start));
  try {
    const value: unknown = JSON.parse(candidate);
    return { value: isObject(value) ? value : null, diagnostic: '' };
  } catch (error) {
    // The position is counted within the candidate, so that same string has to go along, not the
    // reply.
    return { value: null, diagnostic: syntaxDiagnosis(candidate, messageOf(error)) };
  }
}

/** Why it is no verdict, so that the next one is. */
export function formFault(reply: string): string {
  const { value, diagnostic } = finalJsonDiagnostic(reply);
  if (diagnostic) return diagnostic;
  if (parseWholeJsonObject(reply) === null) {
    return 'There are words beside the JSON object: all that the user is to read belongs into its text.';
  }
  const given = objectOf(value);
  const { kind, outcome, verified, text } = given;
  // Each entry is a message or a falsy value, and the falsy ones are filtered out before joining.
  // A list that is null or left out is no fault.
  const faults = [
    kind !== 'final' && 'kind has to be "final"',
    outcome !== 'completed' && outcome !== 'blocked' && 'outcome has to be "completed" or "blocked"',
    !isBoolean(verified) && 'verified has to be true or false',
    !isNonBlank(text) && 'text has to hold the answer to the user',
    ...FINAL_VERDICT_MEMBERS.slice(-2).map(
      (list) => given[list] != null && !Array.isArray(given[list]) && `${list} has to be a list of numbers`,
    ),
    ...Object.keys(given)
      .filter((name) => !(FINAL_VERDICT_MEMBERS as readonly string[]).includes(name))
      .map((name) => `${JSON.stringify(name.slice(0, SHOWN))} is no member of it`),
  ];
  return `The JSON object is no final verdict: ${faults.filter(Boolean).join('; ')}.`;
}

/**
 * Expects a text that begins with "{", as depth 0 ends the search at the first part found. Strings
 * are matched whole, so braces in them don't count: of `{"a":"}"} ok` the last brace stands at 8,
 * and the first 9 characters are returned.
 */
function balancedObject(text: string): string {
  let depth = 0;
  // A string that is never closed takes all that follows with it.
  for (const { 0: part, index } of text.matchAll(/"(?:[^"\\]|\\[\s\S])*(?:"|\\?$)|[{}]/g)) {
    if (part === '{') depth += 1;
    if (part === '}') depth -= 1;
    if (depth === 0) return text.slice(0, index + part.length);
  }
  // An object that never closes goes back whole, so that the parse fails and its diagnosis can
  // name the place.
  return text;
}

function syntaxDiagnosis(candidate: string, message: string): string {
  const control = controlInString(candidate);
  const named = /position (\d+)/i.exec(message)?.[1];
  // Our own search comes first, then the position that the engine's message names. Where it names
  // none, the end of the text is taken.
  const position = control ?? (named === undefined ? candidate.length : Number(named));
  const hex = candidate.charCodeAt(position).toString(16).padStart(4, '0');
  const reason =
    control === undefined ? message : `Unescaped control character U+${hex} inside a JSON string`;
  const before = candidate.slice(0, position);
  const line = before.split('\n').length;
  // Both count from one: with no line break before it, position 0 gives 0 - (-1) = column 1.
  const column = position - before.lastIndexOf('\n');
  const context = JSON.stringify(candidate.slice(Math.max(0, position - SHOWN), position + SHOWN));
  return `${reason}; position ${position} (zero-based within JSON), line ${line}, column ${column}. Context: ${context}. This is a syntax error, not a response length limit. Keep the full deliverable, and escape line breaks, double quotes and backslashes inside strings; never cut content short to repair the syntax.`;
}

/**
 * Only inside a string is a raw control character an error; between members, line breaks and tabs
 * are plain JSON whitespace. The character after a backslash is skipped, so an escaped quote
 * doesn't end the string.
 */
function controlInString(text: string): number | undefined {
  let isInside = false;
  for (let at = 0; at < text.length; at += 1) {
    if (isInside && text[at] === '\\') at += 1;
    else if (text[at] === '"') isInside = !isInside;
    else if (isInside && text.charCodeAt(at) < 32) return at;
  }
  return undefined;
}
