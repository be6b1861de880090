import { failureOf } from '../../config/contracts/failure.ts';

const CODES = ['phone_token_invalid', 'local_backend_token_missing', 'bridge_session_missing'];

/** The computer doesn't know this phone, or not any more. */
export const isUnpaired = (error: unknown): boolean =>
  CODES.includes(failureOf(error).code) || (error as { status?: unknown } | null)?.status === 401;
