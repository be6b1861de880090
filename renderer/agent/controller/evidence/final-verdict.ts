// The gate between a verifier's reply and the user. Only a verdict in its own form counts, never prose, and only with receipts of
// this very request.

import type { ControllerToolResult } from '../../../../config/contracts/agents/controller-runs.ts';
import {
  type AgentFinalVerdict,
  isAgentFinalProtocol,
} from '../../../../config/contracts/agents/final-verdict.ts';
import { parseWholeJsonObject } from '../../../../config/contracts/agents/whole-json.ts';
import { messageOf } from '../../../../config/contracts/failure.ts';
import { isCount, isObject } from '../../../../config/contracts/json-values.ts';
import {
  citedMediaShown,
  hasMedia,
  isReceiptEcho,
  mediaQualityRejectionValid,
  undeliveredMedia,
} from './media-delivery.ts';
import {
  isForeign,
  isRead,
  mediaInspectionEvidenceProven,
  receiptIndexFacts,
  unresolvedFailures,
} from './receipt-facts.ts';

type Receipts = readonly ControllerToolResult[];

export type JudgedVerdict =
  | { readonly kind: 'accepted'; readonly text: string; readonly isBlocked?: true }
  /** What was made is not good enough, and that was seen. */
  | { readonly kind: 'rejected'; readonly text: string }
  /** Work is missing that can be done. */
  | { readonly kind: 'unfinished'; readonly text: string }
  /** Why the model has to say it again. */
  | { readonly kind: 'refused'; readonly code: VerdictFault; readonly note: string };

export type VerdictFault =
  | 'VERIFICATION_FAILED'
  | 'VERIFICATION_EVIDENCE_FAILED'
  | 'AGENT_MEDIA_DELIVERY_UNVERIFIED'
  | 'AGENT_MEDIA_FINAL_NOT_PROSE';

const FENCED = /^```(?:json)?\n?([\s\S]*?)\n?```$/i;
const SHOWN = 50;

export function judgeVerdict(reply: string, receipts: Receipts, projectId: string): JudgedVerdict {
  const verdict = parseWholeJsonObject(reply);
  if (!isAgentFinalProtocol(verdict)) {
    const { diagnostic } = finalJsonDiagnostic(reply);
    const fault =
      diagnostic || 'The JSON object is no final verdict: it needs exactly the members of the template.';
    return { kind: 'refused', code: 'VERIFICATION_FAILED', note: fault };
  }
  const { outcome, verified } = verdict;
  const text = verdict.text.trim();
  if (outcome === 'completed' && !verified) return { kind: 'unfinished', text };
  const isRejection =
    outcome === 'blocked' &&
    unresolvedFailures(receipts).length === 0 &&
    verdictIndexesValid(verdict, receipts) &&
    mediaQualityRejectionValid(verdict, receipts, projectId);
  if (isRejection) return { kind: 'rejected', text };
  if (!isProven(verdict, receipts, projectId)) {
    return { kind: 'refused', code: 'VERIFICATION_EVIDENCE_FAILED', note: evidenceNote(verdict, receipts) };
  }
  if (outcome === 'blocked') return { kind: 'accepted', text, isBlocked: true };
  if (hasMedia(receipts) && isReceiptEcho(text)) {
    return { kind: 'refused', code: 'AGENT_MEDIA_FINAL_NOT_PROSE', note: NOT_PROSE };
  }
  const isDelivered =
    undeliveredMedia(receipts, projectId).length === 0 && citedMediaShown(verdict, receipts, projectId);
  return isDelivered
    ? { kind: 'accepted', text }
    : { kind: 'refused', code: 'AGENT_MEDIA_DELIVERY_UNVERIFIED', note: mediaNote(receipts) };
}

const NOT_PROSE = 'The text of a verdict is the answer to the user in plain words, not the result of a tool.';

const mediaNote = (receipts: Receipts): string =>
  [
    'A medium that was made counts only with a later read of the canvas that shows it on its card. Make nothing again.',
    'Cite the receipt that made it together with that read. Where the card shows something else by now, return verified false and say so.',
    `Current-request index facts: ${JSON.stringify(receiptIndexFacts(receipts))}`,
  ].join(' ');

function isProven(verdict: AgentFinalVerdict, receipts: Receipts, projectId: string): boolean {
  const { outcome, verified, evidenceIndexes, acknowledgedFailureIndexes } = verdict;
  const cited = evidenceIndexes.flatMap((index) => receipts[index] ?? []);
  const named = [...cited, ...acknowledgedFailureIndexes.flatMap((index) => receipts[index] ?? [])];
  if (!verified || named.some((receipt) => isForeign(receipt, projectId))) return false;
  if (!verdictIndexesValid(verdict, receipts, outcome === 'blocked')) return false;
  if (outcome === 'blocked') return blockedVerdictValid(verdict, receipts);
  if (receipts.length > 0 && evidenceIndexes.length === 0) return false;
  return !cited.some(isRead) || mediaInspectionEvidenceProven(verdict, receipts, projectId);
}

export function verdictIndexesValid(
  { evidenceIndexes, acknowledgedFailureIndexes }: AgentFinalVerdict,
  receipts: Receipts,
  allowEmptyEvidence = false,
): boolean {
  const name = (indexes: readonly number[], status: string) =>
    indexes.every((index) => isCount(index) && receipts[index]?.status === status);
  if (!name(evidenceIndexes, 'succeeded') || !name(acknowledgedFailureIndexes, 'failed')) return false;
  const open = unresolvedFailures(receipts);
  if (evidenceIndexes.length === 0 && open.length > 0 && !allowEmptyEvidence) return false;
  return open.every((index) => acknowledgedFailureIndexes.includes(index));
}

/** Something really failed, and all of it is admitted. */
export function blockedVerdictValid(
  { outcome, verified, acknowledgedFailureIndexes }: AgentFinalVerdict,
  receipts: Receipts,
): boolean {
  const open = unresolvedFailures(receipts);
  return (
    outcome === 'blocked' &&
    verified &&
    open.length > 0 &&
    acknowledgedFailureIndexes.every((index) => open.includes(index)) &&
    open.every((index) => acknowledgedFailureIndexes.includes(index))
  );
}

function evidenceNote({ outcome, evidenceIndexes }: AgentFinalVerdict, receipts: Receipts): string {
  const facts = `Current-request index facts: ${JSON.stringify(receiptIndexFacts(receipts))}`;
  const isFree = outcome === 'blocked' && unresolvedFailures(receipts).length === 0;
  const rule = isFree
    ? 'This request has no unresolved failed host receipt, so a blocked outcome has nothing to acknowledge. When requested work is incomplete, answer outcome "completed" with verified false and say in text what is missing.'
    : 'Evidence indexes are zero-based places of succeeded receipts of this request; every unresolved failed receipt has to be acknowledged.';
  return `The cited indexes ${JSON.stringify(evidenceIndexes)} do not prove this verdict. ${rule} ${facts}`;
}

/** The first object in a reply, or what keeps it from being read. */
export function finalJsonDiagnostic(reply: string): { value: object | null; diagnostic: string } {
  const text = reply.trim();
  const content = FENCED.exec(text)?.[1] ?? text;
  const start = content.indexOf('{');
  if (start < 0) return { value: null, diagnostic: 'No JSON object was supplied.' };
  const candidate = balancedObject(content.slice(start));
  try {
    const value: unknown = JSON.parse(candidate);
    return { value: isObject(value) ? value : null, diagnostic: '' };
  } catch (error) {
    return { value: null, diagnostic: syntaxDiagnosis(candidate, messageOf(error)) };
  }
}

function balancedObject(text: string): string {
  let depth = 0;
  for (const { 0: part, index } of text.matchAll(/"(?:[^"\\]|\\[\s\S])*"|[{}]/g)) {
    if (part === '{') depth += 1;
    if (part === '}') depth -= 1;
    if (depth === 0) return text.slice(0, index + part.length);
  }
  return text;
}

function syntaxDiagnosis(candidate: string, message: string): string {
  const control = controlInString(candidate);
  const named = /position (\d+)/i.exec(message)?.[1];
  const position = control ?? (named === undefined ? candidate.length : Number(named));
  const hex = candidate.charCodeAt(position).toString(16).padStart(4, '0');
  const reason =
    control === undefined ? message : `Unescaped control character U+${hex} inside a JSON string`;
  const before = candidate.slice(0, position);
  const line = before.split('\n').length;
  const column = position - before.lastIndexOf('\n');
  const context = JSON.stringify(candidate.slice(Math.max(0, position - SHOWN), position + SHOWN));
  return `${reason}; position ${position} (zero-based within JSON), line ${line}, column ${column}. Context: ${context}. This is a syntax error, not a response length limit. Keep the full deliverable, and escape line breaks, double quotes and backslashes inside strings; never cut content short to repair the syntax.`;
}

function controlInString(text: string): number | undefined {
  let isInside = false;
  for (let at = 0; at < text.length; at += 1) {
    if (isInside && text[at] === '\\') at += 1;
    else if (text[at] === '"') isInside = !isInside;
    else if (isInside && text.charCodeAt(at) < 32) return at;
  }
  return undefined;
}
