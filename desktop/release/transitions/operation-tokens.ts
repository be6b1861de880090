// A change of an installation is reserved first, and its token makes one plan.
import { isObject } from '../../../config/contracts/json-values.ts';
import { fail } from '../../../config/contracts/release/fail.ts';
import { holds } from '../../../config/contracts/schema.ts';
import { frozen, isIssued, safeName } from './deployments.ts';

/**
 * Issues tokens for reserved operations and sees to it that a used one isn't accepted again. A
 * token comes from a new reservation or from the inspection of an earlier one, and both end in the
 * same private set. Whoever makes a plan first requires the token and then consumes it; these are
 * two calls, and requiring alone uses nothing up.
 */
export interface OperationToken {
  readonly operationId: string;
  readonly nonce: string;
  readonly reservationId: string;
}

/**
 * Tells the objects issued here from mere look-alikes with the same three names.
 */
const issued = new WeakSet<object>();
/** For the life of the process: another token of the same reservation is none. */
const consumed = new Set<string>();

/**
 * Use is remembered by names, not by object. Inspecting a reservation twice gives two tokens with
 * one key, and consuming either spends both.
 */
export const keyOf = ({ operationId, nonce, reservationId }: OperationToken): string =>
  `${operationId}|${nonce}|${reservationId}`;

export async function reserveReleaseOperation({
  operationId,
  nonce,
  reserveOperation,
}: {
  operationId: string;
  nonce: string;
  reserveOperation?: (operation: { operationId: string; nonce: string }) => unknown;
}): Promise<OperationToken> {
  if (!holds(safeName, operationId) || !holds(safeName, nonce) || !reserveOperation) {
    return fail('RELEASE_OPERATION_AUTHORITY_UNAVAILABLE');
  }
  const found = await reserveOperation(frozen({ operationId, nonce }));
  // The answer must hold exactly `reserved` and `reservationId`; an extra member is enough to
  // reject it.
  const isReserved =
    isObject(found) &&
    Object.keys(found).length === 2 &&
    found.reserved === true &&
    holds(safeName, found.reservationId);
  if (!isReserved) return fail('RELEASE_OPERATION_RESERVATION_REJECTED');
  return issue({ operationId, nonce, reservationId: String(found.reservationId) });
}

/** For what was reserved earlier, perhaps by another process. */
export async function inspectReleaseOperation({
  inspectOperation,
  ...operation
}: OperationToken & { inspectOperation?: (operation: OperationToken) => unknown }): Promise<OperationToken> {
  const { operationId, nonce, reservationId } = operation;
  const isNamed = [operationId, nonce, reservationId].every((name) => holds(safeName, name));
  if (!isNamed || !inspectOperation) return fail('RELEASE_OPERATION_AUTHORITY_UNAVAILABLE');
  // Only the three names are passed on, frozen, so what is issued afterwards is what was asked
  // about.
  const asked = frozen({ operationId, nonce, reservationId });
  if ((await inspectOperation(asked)) !== true) return fail('RELEASE_OPERATION_NOT_RESERVED');
  return issue(asked);
}

export function requireOperationToken(token: unknown): OperationToken {
  // The object itself is looked up, so a token that was saved and parsed again has to go through
  // `inspectReleaseOperation`.
  if (!isIssued(issued, token)) return fail('RELEASE_OPERATION_NOT_RESERVED');
  if (consumed.has(keyOf(token as OperationToken))) return fail('RELEASE_OPERATION_TOKEN_REUSED');
  return token as OperationToken;
}

export const consumeOperationToken = (token: OperationToken): void => void consumed.add(keyOf(token));

function issue(operation: OperationToken): OperationToken {
  // A fresh copy becomes the token, so the object that the inspector was given is never one
  // itself.
  const token = frozen({ ...operation });
  issued.add(token);
  return token;
}
