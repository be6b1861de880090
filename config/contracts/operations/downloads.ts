// What is fetched on demand: models, tools and programs. A person sees the offer first, and agrees to it.
import type { Download, DownloadOffer } from '../downloads/download-offer.ts';
import { flag, optional, record, textUpTo } from '../schema.ts';
import { given, nothing } from './inputs.ts';
import { answers, operation } from './operation.ts';

/**
 * One check serves offer, start, stop and discard, so an id that passes for the offer also passes
 * for what is done with it afterwards. Changing the bound of 300 changes it for these four at
 * once.
 */
const ID = textUpTo(300);

/**
 * Offer, stop and discard unwrap the checked record, so { id: 'a' } reaches the service as the
 * single argument 'a'. Start names its method without such a mapping, since its record may hold
 * `licenseAccepted` beside the id. The list takes nothing: its check answers undefined for
 * whatever was sent. The types given to `answers` bind callers at compile time, so a change in
 * what the service returns has to be made there as well.
 */
export const DOWNLOADS = {
  downloadOffer: operation({
    channel: 'downloads:offer',
    route: 'POST /api/downloads/offer',
    input: given(record({ id: ID })),
    answer: answers<DownloadOffer>(),
    service: { method: 'downloads.offer', with: ({ id }) => [id] },
  }),
  downloadStart: operation({
    channel: 'downloads:start',
    route: 'POST /api/downloads/start',
    /** Once agreed to, it goes on without a further question. */
    input: given(record({ id: ID, licenseAccepted: optional(flag) })),
    answer: answers<Download>(),
    service: 'downloads.start',
  }),
  downloadStop: operation({
    channel: 'downloads:stop',
    route: 'POST /api/downloads/stop',
    input: given(record({ id: ID })),
    answer: answers<{ stopped: boolean }>(),
    service: { method: 'downloads.stop', with: ({ id }) => [id] },
  }),
  downloadDiscard: operation({
    channel: 'downloads:discard',
    route: 'POST /api/downloads/discard',
    input: given(record({ id: ID })),
    answer: answers<{ discarded: boolean }>(),
    service: { method: 'downloads.discard', with: ({ id }) => [id] },
  }),
  downloads: operation({
    channel: 'downloads:list',
    route: 'GET /api/downloads',
    input: nothing,
    answer: answers<{ downloads: readonly Download[] }>(),
    service: 'downloads.list',
  }),
};
