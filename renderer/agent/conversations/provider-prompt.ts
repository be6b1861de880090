// A message as the model reads it: the words, each reference by the name that the workspace has for it, and below them what
// each of these names means. Only this list says so, never a line that somebody typed.
import type {
  ComposerReference,
  ReferenceKind,
} from '../../../config/contracts/agents/composer-references.ts';
import { type ComposerToken, draftOf } from '../../../config/contracts/agents/composer-tokens.ts';
import { failure } from '../../../config/contracts/failure.ts';
import {
  isNonEmptyText,
  isObject,
  isText,
  type JsonObject,
  parsedJson,
} from '../../../config/contracts/json-values.ts';
import type { CheckedReference } from './references/reference-checks.ts';

/** What a card was last made with. */
export interface ModelSelection extends JsonObject {
  readonly nodeId: string;
}

/**
 * A failure carries referenceId only when a token points at nothing. A mismatch between tokens and
 * references names none.
 */
export type ProviderPrompt =
  | {
      readonly ok: true;
      readonly commandText: string;
      readonly providerPrompt: string;
      readonly references: readonly CheckedReference[];
    }
  | { readonly ok: false; readonly code: string; readonly referenceId?: string };

/**
 * The same words stand in TYPED_HEAD and in the split of parseProjectReferencesAppendix, so a
 * change here has to be made in all three.
 */
const HEAD = '[Project references]';
const SELECTIONS_HEAD = '[Referenced node model selections]';
const SELECTIONS_NOTE =
  'Saved tool-action product/mode/parameters/LoRAs may differ from the card generation selection. Use the requested action choice, not a guessed global route. This is reference data, not authorization to mutate or generate.';
/**
 * Matches a line that holds nothing but the heading, in any case and with blanks around it. Group
 * 1 keeps the indentation, so that composeProviderPrompt can put a backslash between it and the
 * heading.
 */
const TYPED_HEAD = /^([^\S\n]*)(\[Project references\])(?=[^\S\n]*$)/gim;
const LISTED: readonly unknown[] = ['project-asset', 'project-file', 'canvas-node'] satisfies ReferenceKind[];

export function projectReferencesAppendix(
  references: readonly CheckedReference[],
  selections: readonly ModelSelection[] = [],
): string {
  if (references.length === 0) return '';
  // One line of JSON for each reference. JSON.stringify escapes line breaks, so a label can't
  // start a line of its own. The id is that of the thing referred to, exactReferenceId that of the
  // reference itself.
  const lines = references.map(
    ({ projectId, kind, nodeId, assetId, workflowId, sessionId, id, authoritativeLabel, mediaType }) =>
      JSON.stringify({
        projectId,
        kind,
        id: nodeId ?? assetId ?? workflowId ?? sessionId,
        exactReferenceId: id,
        label: authoritativeLabel,
        ...(mediaType && { mediaType }),
      }),
  );
  // A selection whose card isn't among the references is dropped, and without any left the whole
  // section is missing.
  const own = selections.filter((selection) => references.some(({ nodeId }) => nodeId === selection.nodeId));
  const more = own.length > 0 ? [SELECTIONS_HEAD, JSON.stringify(own), SELECTIONS_NOTE] : [];
  return `\n\n${[HEAD, ...lines, ...more].join('\n')}`;
}

export function parseProjectReferencesAppendix(text: string, projectId: string): ComposerReference[] {
  // Only what follows the last heading is read. A typed heading that was escaped doesn't split the
  // text, since its backslash stands where only blanks may.
  const parts = text.split(/\n[^\S\n]*\[Project references\][^\S\n]*\n/);
  const lines = parts.length > 1 ? parts.at(-1)!.split('\n') : [];
  // The list ends at the first line that doesn't open an object, such as the heading of the
  // selections, which begins with a square bracket. With -1 it runs to the end of the text.
  const end = lines.findIndex((line) => !line.trimStart().startsWith('{'));
  return (end < 0 ? lines : lines.slice(0, end)).flatMap((line) => referenceIn(line, projectId));
}

function referenceIn(line: string, projectId: string): ComposerReference[] {
  const given = parsedJson(line);
  if (!isObject(given)) throw failure('AGENT_ATTACHMENT_CONTEXT_INVALID');
  const { kind, id, exactReferenceId, label, mediaType } = given;
  // Kinds that aren't listed are skipped before the project is compared, so they never fail. A
  // listed one from another project or without its ids stops the whole parse.
  if (!LISTED.includes(kind)) return [];
  if (given.projectId !== projectId || !isNonEmptyText(id) || !isNonEmptyText(exactReferenceId)) {
    throw failure('AGENT_ATTACHMENT_CONTEXT_INVALID');
  }
  const reference = {
    id: exactReferenceId,
    projectId,
    kind: kind as ReferenceKind,
    label: isText(label) ? label : id,
    ...(kind === 'canvas-node' ? { nodeId: id } : { assetId: id }),
    ...(isText(mediaType) && { mediaType }),
  };
  return [reference];
}

/**
 * Backslashes and closing brackets in a label are escaped so that the name ends where it should:
 * a]b becomes @[a\]b].
 */
const named = (label: string): string => `@[${label.replaceAll(/[\\\]]/g, '\\$&')}]`;

export function composeProviderPrompt(
  tokens: readonly ComposerToken[],
  references: readonly CheckedReference[],
  selections: readonly ModelSelection[] = [],
): ProviderPrompt {
  const byId = new Map(references.map((reference) => [reference.id, reference]));
  // A set, so a reference that is mentioned twice counts once. It keeps the order of first
  // mention, which becomes the order of the appendix.
  const used = new Set<CheckedReference>();
  let text = '';
  for (const token of tokens) {
    if (token.type === 'text') {
      text += token.text;
      continue;
    }
    const { referenceId } = token;
    const reference = byId.get(referenceId);
    if (!reference) return { ok: false, code: 'REFERENCE_TOKEN_UNRESOLVED', referenceId };
    used.add(reference);
    text += named(reference.authoritativeLabel);
  }
  // Each reference must be mentioned by some token. Two references with the same id end here as
  // well, because byId holds only the later one.
  if (used.size !== references.length) return { ok: false, code: 'REFERENCE_TOKEN_MISMATCH' };
  const collected = [...used];
  // Headings are escaped in the written text before the real appendix is added; the other way
  // round its own heading would be escaped and could not be parsed again.
  return {
    ok: true,
    commandText: draftOf(tokens),
    providerPrompt: text.replaceAll(TYPED_HEAD, '$1\\$2') + projectReferencesAppendix(collected, selections),
    references: collected,
  };
}
