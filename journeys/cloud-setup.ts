// The application of somebody who has media made at cloud services. Tests play these on this machine.
import type { Page } from 'puppeteer-core';
import type { ChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { LOOPBACK_CERTIFICATE } from '../stand-ins/https/loopback.ts';
import { type ApplicationSetup, openApplicationSetup } from './application-setup.ts';
import { chooseStandIn, openChat } from './chat.ts';
import { openKeyring } from './keyring.ts';
import { changeCanvas } from './stored-edit.ts';

export async function openCloudSetup(): Promise<ApplicationSetup> {
  const setup = await openApplicationSetup();
  const keyring = await openKeyring(setup.folder);
  Object.assign(setup.environment, keyring.environment, { NODE_EXTRA_CA_CERTS: LOOPBACK_CERTIFICATE });
  return {
    ...setup,
    async close() {
      await setup.close();
      keyring.close();
    },
  };
}

export async function saveCloudKey(page: Page, baseUrl: string, providerId: string): Promise<void> {
  const credential = { providerId, apiKey: 'sk-0123456789', baseUrl };
  await page.evaluate((given) => window.localBackend!.saveMediaProviderCredential!(given), credential);
}

/** Whoever asks for a picture or a film without naming a model gets it from this one. */
export async function chooseCloudModel(
  page: Page,
  baseUrl: string,
  kind: 'image' | 'video',
  providerId: string,
  modelId: string,
): Promise<void> {
  await saveCloudKey(page, baseUrl, providerId);
  const lastUsedMediaRoute = { kind, route: { source: 'cloud', providerId, modelId } };
  await page.evaluate((given) => window.localBackend!.comfyConnectionWrite!(given), { lastUsedMediaRoute });
}

/** An empty canvas, and an agent beside it that has pictures and films made at that service. */
export async function openChatWithCloudModels(
  page: Page,
  baseUrl: string,
  endpoint: ChatEndpoint,
): Promise<void> {
  await chooseCloudModel(page, baseUrl, 'image', 'openai-image', 'gpt-image-2');
  await chooseCloudModel(page, baseUrl, 'video', 'runway', 'gen4_turbo');
  await changeCanvas(page, () => ({ nodes: [], edges: [] }));
  await chooseStandIn(page, endpoint);
  await openChat(page);
}
