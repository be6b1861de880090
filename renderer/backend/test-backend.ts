import type { OfferedBackend } from '../../config/contracts/local-backend-api.ts';
import { type LocalBackend, wholeBackend } from './local-backend.ts';

/** A backend that offers these operations and no others. */
export const testBackend = (members: object): LocalBackend => wholeBackend(members as OfferedBackend);
