// The channels of cloud providers: their keys come in here and never go out.

import type {
  LongMediaRequest,
  MediaProviderCredentialSave,
  MediaProviderSubmitRequest,
  MediaProviderTaskQuery,
} from '../../../config/contracts/cloud-media/provider-requests.ts';
import { CHANNELS } from '../../../config/contracts/ipc-channels.ts';
import { createPatientFetch } from '../../../local-backend/network/patient-fetch.ts';
import { queryMediaProviderTask, submitMediaProviderRequest } from '../../media/providers/media-requests.ts';
import type { MediaProviderSettings } from '../../media/providers/provider-settings.ts';
import type { IpcRegistry } from '../../runtime/desktop-runtime.ts';
import type { Network } from '../../runtime/system/network.ts';
import { createLongMedia } from '../long-media.ts';

export interface MediaProviderIpcCollaborators {
  /** The persistence-aware one: no new request is taken while the application quits. */
  ipc: Pick<IpcRegistry, 'handle'>;
  network: Pick<Network, 'resolveProxy'>;
  settings: MediaProviderSettings;
}

export function registerMediaProviderIpc({ ipc, network, settings }: MediaProviderIpcCollaborators): void {
  const media = createLongMedia();
  const send = createPatientFetch(network.resolveProxy);
  ipc.handle(CHANNELS.mediaProviderSettings, () => settings.publicState());
  ipc.handle(CHANNELS.saveMediaProviderCredential, (_sender, payload) =>
    settings.save(payload as MediaProviderCredentialSave),
  );
  ipc.handle(CHANNELS.submitMediaGeneration, async (_sender, payload) =>
    media.shortened(await submitMediaProviderRequest(settings, payload as MediaProviderSubmitRequest, send)),
  );
  ipc.handle(CHANNELS.queryMediaGeneration, async (_sender, payload) =>
    media.shortened(await queryMediaProviderTask(settings, payload as MediaProviderTaskQuery, send)),
  );
  ipc.handle(CHANNELS.longMediaPart, (_sender, payload) => media.part(payload as LongMediaRequest));
}
