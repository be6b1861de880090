// The channels of cloud providers: their keys come in here and never go out.

import type { LongMediaRequest } from '../../../config/contracts/cloud-media/provider-requests.ts';
import { CHANNELS } from '../../../config/contracts/ipc-channels.ts';
import { MEDIA } from '../../../config/contracts/operations/media.ts';
import { createPatientFetch } from '../../../local-backend/network/patient-fetch.ts';
import { createCloudOrders } from '../../media/providers/cloud-orders.ts';
import { queryMediaProviderTask, submitMediaProviderRequest } from '../../media/providers/media-requests.ts';
import type { MediaProviderSettings } from '../../media/providers/provider-settings.ts';
import type { IpcRegistry } from '../../runtime/desktop-runtime.ts';
import type { Network } from '../../runtime/system/network.ts';
import { createLongMedia } from '../long-media.ts';
import { answerOperation } from './answer-operation.ts';

/**
 * Connects the channels of cloud providers to their settings, to the orders kept under `dataRoot`
 * and to a holder of long media. A submission passes through the orders, which reach the provider
 * with the shared `send`; the answer is shortened before it goes to the page. The page then asks
 * for the parts of what was held back, so the channels that shorten and the one that hands out
 * parts share one `media`.
 */
export interface MediaProviderIpcCollaborators {
  /** The persistence-aware one: no new request is taken while the application quits. */
  ipc: Pick<IpcRegistry, 'handle'>;
  network: Pick<Network, 'resolveProxy'>;
  settings: MediaProviderSettings;
  /** Where the orders are on record. */
  dataRoot: string;
  listFormerProjectIds(projectId: string): Promise<string[]>;
}

export function registerMediaProviderIpc({
  ipc,
  network,
  settings,
  dataRoot,
  listFormerProjectIds,
}: MediaProviderIpcCollaborators): void {
  // Submitting, answering, querying and `part` close over this one instance; a ticket made by
  // another instance would mean nothing to `part`.
  const media = createLongMedia();
  const send = createPatientFetch(network.resolveProxy);
  // The orders get the sending as a function, so settings and proxy stay out of them;
  // `beforeLeaving` is passed on untouched for the submission to call.
  const orders = createCloudOrders(
    dataRoot,
    (request, beforeLeaving) => submitMediaProviderRequest(settings, request, send, beforeLeaving),
    listFormerProjectIds,
  );
  ipc.handle(CHANNELS.mediaProviderSettings, () => settings.publicState());
  answerOperation(ipc, MEDIA.saveMediaProviderCredential, (change) => settings.save(change));
  answerOperation(ipc, MEDIA.submitMediaGeneration, async (request) =>
    media.shortened(await orders.submit(request)),
  );
  answerOperation(ipc, MEDIA.cloudOrders, ({ projectId }) => orders.list(projectId));
  answerOperation(ipc, MEDIA.cloudOrderAnswer, async (order) => media.shortened(await orders.answer(order)));
  answerOperation(ipc, MEDIA.cloudOrderSettle, orders.settle);
  // A query goes straight to the provider without the orders, yet its answer may hold a film too,
  // hence the same shortening.
  answerOperation(ipc, MEDIA.queryMediaGeneration, async (query) =>
    media.shortened(await queryMediaProviderTask(settings, query, send)),
  );
  ipc.handle(CHANNELS.longMediaPart, (_sender, payload) => media.part(payload as LongMediaRequest));
}
