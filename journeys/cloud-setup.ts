// The application of somebody who has media made at cloud services. Tests play these on this machine.
import type { Page } from 'puppeteer-core';
import { LOOPBACK_CERTIFICATE } from '../stand-ins/https/loopback.ts';
import { type ApplicationSetup, openApplicationSetup } from './application-setup.ts';
import { openKeyring } from './keyring.ts';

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
export async function useCloudModel(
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
