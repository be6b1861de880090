// What a tool is: how the model gets to know it, what it would do, and what it does. One list serves the catalogue, the search
// for tools and their labels.
import type { AgentMediaContentItem } from '../../../config/contracts/agents/media-content.ts';
import type { DeclaredTool } from '../../../config/contracts/agents/run-request.ts';
import type { CloudMediaKind } from '../../../config/contracts/cloud-media/provider-protocol.ts';
import { failure } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { sha256Hex } from '../../../config/contracts/values/sha256.ts';
import { withVisibleOrder } from '../../../config/contracts/values/visible-order.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import type { RemovedFile } from '../answers/removed-files.ts';
import type { ChildExecutor } from '../delegation/child-agents.ts';
import type { SaidByUser } from '../intent/own-words.ts';
import type { CanvasIntent, IntentEdits } from './canvas/canvas-intents.ts';
import type { MediaWork } from './media/media-work.ts';

/** Where a call belongs. It travels with the call: several conversations work at once. */
export interface Place {
  readonly projectId: string;
  readonly canvasId: string;
  readonly threadKey: string;
  readonly requestId: string;
  readonly provider: string;
}

export interface MethodCall {
  readonly place: Place;
  readonly actionId: string;
  readonly signal: AbortSignal;
  readonly backend: LocalBackend;
  /** Absent where no message stands behind it. */
  readonly said?: SaidByUser;
  /** Absent where nothing can be made. */
  readonly media?: MediaWork;
  /** How a helper of this request works. */
  readonly helper?: ChildExecutor;
  /** The canvas as it stood when the call was allowed: another one is not what the user agreed to. */
  readonly documentHash?: string;
  /** Whether others may have told its model to make it. */
  hasReadOthers?(): Promise<boolean>;
  /** The service that may be paid for it. */
  readonly paidTo?: string;
  /** What the user has chosen when he agreed. */
  readonly edits?: IntentEdits;
}

export interface ApprovalTarget {
  readonly id: string;
  readonly title: string;
  /** Several cards may be called alike. */
  readonly medium?: Pick<SentMedium, 'assetId' | 'kind'>;
}

/** What a call would do. It names everything that goes or moves with it, members of groups too. */
export interface MethodPreview {
  readonly data: unknown;
  readonly targets?: readonly ApprovalTarget[];
  /** A tool of others, with its arguments. */
  readonly call?: string;
  /** How something is started or reached that the call only names. */
  readonly program?: JsonObject;
  /** What the user may choose before he agrees. */
  readonly intent?: CanvasIntent;
  /** The targets that are files of this machine, with their folders. */
  readonly files?: readonly RemovedFile[];
  /** The targets would be deleted, though the call doesn't say so. */
  readonly deletes?: true;
  /** Of what it was looked up on: the user agrees to nothing else. */
  readonly documentHash?: string;
  /** Once that has changed the user is asked again, about what it is now. */
  readonly asksAgain?: boolean;
  /** Why it isn't done once that has changed. */
  readonly ifChanged?: string;
  /** The user's own rules have answered already. */
  readonly isAllowed?: boolean;
  /** He can allow the very same for good. */
  readonly mayAllowForGood?: boolean;
  /** And then with other arguments, too. */
  readonly forAnyArguments?: boolean;
  /** He has allowed it for good, and it would run other code by now. */
  readonly wasAllowed?: boolean;
  /** And then only to whom, or with what, he has seen it. */
  readonly forTheSame?: boolean;
}

/** He agrees to these files as he has read them. */
export const basisOfFiles = (files: readonly unknown[]): Partial<MethodPreview> =>
  files.length === 0
    ? {}
    : { documentHash: sha256Hex(JSON.stringify(files)), ifChanged: 'WORKSPACE_PERMISSION_REQUEST_CHANGED' };

/** What isn't shown may be what counts: only whole files are cut. */
const MOST_SHOWN = 100_000;

const BREAK = /\r\n|[\n\r\v\f\u0085\u2028\u2029]/g;

/** The user sees what he allows: whose tool it is, its name, and each argument by its own. No line of a text looks like another one. */
export function shownCall(owner: string, name: string, params: Readonly<Record<string, unknown>>): string {
  const lines = Object.entries(params).map(([argument, value]) => {
    const text = typeof value === 'string' ? value : JSON.stringify(value);
    const more = text.length > MOST_SHOWN ? `… (${text.length})` : '';
    return `${argument}: ${text.slice(0, MOST_SHOWN)}${more}`.replace(BREAK, '\n    ');
  });
  const isLong = (line: string) => Number(line.includes('\n'));
  const shown = lines.sort((one, other) => isLong(one) - isLong(other));
  return withVisibleOrder([`${owner}: ${name}`, ...shown].join('\n'));
}

/** What a service gets to see or hear. */
export interface SentMedium {
  readonly assetId: string;
  readonly kind: 'image' | 'video' | 'audio' | 'file';
  /** Of its card. */
  readonly title: string;
}

/** What a service would be paid for. */
export interface PaidOrder {
  readonly kind: CloudMediaKind;
  readonly service: string;
  /** As it is called. */
  readonly model: string;
  readonly modelId: string;
  /** What its maker is told. */
  readonly text: string;
  /** Goes along with it. */
  readonly sent?: readonly SentMedium[];
  /** Of all that decides what will be made. */
  readonly digest: string;
  /** Also the first one of a request. */
  readonly isAlwaysAsked?: boolean;
  /** Neither his next card would be made by this model, nor has its user named it: what is handed over would have stayed here. */
  readonly isOtherModel?: boolean;
  /** More than its service makes unless it is told to, and its user hasn't said so: it takes more money for that. */
  readonly isLarge?: boolean;
  /** By a workflow of ComfyUI, or by Codex: nobody can tell whether it costs anything. */
  readonly mayBeFree?: boolean;
}

export type ApprovalWord = 'once' | 'always' | 'deny';

export interface MethodResult {
  /** Names the proof of a change as well. */
  readonly data: unknown;
  /** What there is to see. It goes to the model, and is kept nowhere. */
  readonly contentItems?: readonly AgentMediaContentItem[];
}

export interface AgentMethod {
  readonly declaration: DeclaredTool;
  /** Whether it changes anything. */
  readonly mutates: boolean;
  readonly pluginId: string;
  /** The card that a call works on, where its plug-in has cards of its own. */
  nodeOf?(
    params: Readonly<Record<string, unknown>>,
    place: Place,
    backend: LocalBackend,
  ): string | undefined | Promise<string | undefined>;
  /** Each call is put to the user. */
  readonly isAlwaysAsked?: boolean;
  /** What it is told goes to a service far away, of which the user hasn't said that it may hear all. */
  readonly tellsStranger?: boolean;
  /** A tool of others that its user lets go on. He no longer sees what it is given, and has said nothing of other addresses. */
  readonly isLetGoOn?: boolean;
  /** Whether this call is, where only the machine can tell. */
  isAskedHere?(params: Readonly<Record<string, unknown>>, call: MethodCall): Promise<boolean>;
  /** Checks a call and changes nothing. What it refuses is never put to the user. */
  preview?(params: Readonly<Record<string, unknown>>, call: MethodCall): Promise<MethodPreview>;
  /** What a call would have made for money, where its user isn't asked anyway. Nothing for what is surely free. */
  orderOf?(params: Readonly<Record<string, unknown>>, call: MethodCall): Promise<PaidOrder | undefined>;
  /** Hears the user's word before anything is done, where somebody else has to know it. */
  answered?(word: ApprovalWord, call: MethodCall, params: Readonly<Record<string, unknown>>): Promise<void>;
  execute(params: Readonly<Record<string, unknown>>, call: MethodCall): Promise<MethodResult>;
}

/** Names that begin with "__" are the host's own: a sender who writes them decides nothing by it. */
export function withOwnParamsOnly(method: AgentMethod): AgentMethod {
  const own = (params: Readonly<Record<string, unknown>>) =>
    Object.fromEntries(Object.entries(params).filter(([name]) => !name.startsWith('__')));
  const { preview, orderOf, execute } = method;
  return {
    ...method,
    ...(preview && { preview: (params, call) => preview(own(params), call) }),
    ...(orderOf && { orderOf: (params, call) => orderOf(own(params), call) }),
    execute: (params, call) => execute(own(params), call),
  };
}

/** Marks why nobody can tell whether something was done: it is neither failed nor to be repeated. */
export const outcomeUnknown = (reason: unknown): unknown =>
  Object.assign(reason instanceof Error ? reason : new Error(String(reason)), { isOutcomeUnknown: true });

export const isOutcomeUnknown = (reason: unknown): boolean =>
  reason instanceof Error && 'isOutcomeUnknown' in reason;

export const invalidParam = (field: string) => failure('INVALID_PARAMS', { text: `INVALID_PARAMS:${field}` });
