/*
 * Orders to cloud providers cost money, so none leaves before it is on record, and what was answered is kept until its card
 * has it: a window that closes, a lost answer or a crash neither loses a result nor has it ordered twice.
 */
import { mkdir, readdir, readFile, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import {
  CLOUD_ORDER,
  type CloudOrder,
  ORDER_UNCONFIRMED,
} from '../../../config/contracts/cloud-media/cloud-orders.ts';
import { accountPlaceOf } from '../../../config/contracts/cloud-media/provider-catalog.ts';
import { mediaProviderName } from '../../../config/contracts/cloud-media/provider-names.ts';
import type {
  MediaProviderSubmitRequest,
  MediaProviderSubmitResult,
} from '../../../config/contracts/cloud-media/provider-requests.ts';
import { failure, failureOf, messageOf } from '../../../config/contracts/failure.ts';
import { requireProjectId } from '../../../config/contracts/identifiers.ts';
import { parsedJson } from '../../../config/contracts/json-values.ts';
import { holds } from '../../../config/contracts/schema.ts';
import { atomicJson } from '../../../local-backend/files/atomic-file.ts';
import { unlessMissing } from '../../../local-backend/files/optional-file.ts';

type Submitted = Promise<MediaProviderSubmitResult>;
type Submit = (request: MediaProviderSubmitRequest, beforeLeaving: () => Promise<void>) => Submitted;
type Named = { readonly projectId: string; readonly orderId: string };

const ORDER_ID = /^[0-9a-f-]{36}$/;
const ORDER = '.order.json';
const ANSWER = '.answer.json';
/** After this long nobody will ask for it any more: its project is gone, or its card. */
const KEPT_MS = 30 * 24 * 3600 * 1000;
/** A clock that is wrong for a while makes everything old: what was paid for goes only when it still is a day later. */
const DOUBT_MS = 24 * 3600 * 1000;
/** What a provider answers when it has taken nothing, or when the task has ended already. */
const REFUSED = /^media_provider_(?:http_(?:3\d\d|4(?!08|99)\d\d)|rejected|access_denied|credential)/i;
/** Says the service itself. What stands before it says so in plain text, and may have passed the order on. */
const TOO_BUSY = /^media_provider_http_503:\{(?!"text":|\})/;
const ENDED = /(?:^|: )MEDIA_PROVIDER_TASK_(?!ID_MISSING)\w+$/i;

/** `listFormerIds` tells how a project was called before, as long as no other one is called so. */
export function createCloudOrders(
  dataRoot: string,
  submit: Submit,
  listFormerIds: (projectId: string) => Promise<readonly string[]> = async () => [],
) {
  const root = join(dataRoot, 'cloud-orders');
  const folderOf = (projectId: string) => join(root, requireProjectId(projectId));
  const underWay = new Map<string, Submitted>();

  function fileOf({ projectId, orderId }: Named, ending: string): string {
    if (!ORDER_ID.test(orderId)) throw new Error('media_provider_order_invalid');
    return join(folderOf(projectId), `${orderId}${ending}`);
  }

  async function settle(named: Named): Promise<void> {
    for (const ending of [ANSWER, ORDER]) await rm(fileOf(named, ending), { force: true });
  }

  async function ordered(request: MediaProviderSubmitRequest): Submitted {
    const { order: place, providerId, kind, route } = request;
    let hasLeft = false;
    try {
      const answer = await submit(request, async () => {
        if (place) {
          const { modelId } = route;
          const order = { ...place, providerId, modelId, kind, createdAt: new Date().toISOString() };
          await mkdir(folderOf(place.projectId), { recursive: true });
          await atomicJson(fileOf(place, ORDER), order satisfies CloudOrder);
        }
        hasLeft = true;
      });
      if (place) {
        await atomicJson(fileOf(place, ANSWER), answer).catch((error) =>
          console.error('[cloud-orders] the answer could not be kept', error),
        );
      }
      return answer;
    } catch (error) {
      const { code } = failureOf(error);
      const isBusy = TOO_BUSY.test(messageOf(error));
      const isOpen = hasLeft && !isBusy && !REFUSED.test(code) && !ENDED.test(messageOf(error));
      if (isOpen) throw unconfirmed({ ...place, providerId, modelId: route.modelId }, error);
      if (place) await settle(place).catch(() => {});
      if (isBusy) {
        throw failure('media_provider_busy', { provider: mediaProviderName(providerId) }, { cause: error });
      }
      throw error;
    }
  }

  /** A project that got another id brings along what it has paid for. Cut short, it is done again. */
  async function bringAlong(projectId: string): Promise<void> {
    const known = ((await readdir(root).catch(unlessMissing)) ?? []).filter((id) => id !== projectId);
    if (known.length === 0) return;
    // A project that can't be read has no card to bring anything to.
    const formerIds = await listFormerIds(projectId).catch(() => []);
    for (const formerId of formerIds.filter((id) => known.includes(id))) {
      const former = folderOf(formerId);
      const names = await readdir(former);
      await mkdir(folderOf(projectId), { recursive: true });
      for (const name of names.filter((each) => each.endsWith(ANSWER))) {
        await rename(join(former, name), join(folderOf(projectId), name));
      }
      for (const name of names.filter((each) => each.endsWith(ORDER))) {
        const order = await storedOrder(join(former, name));
        if (!order) continue;
        const canvasId = order.canvasId === formerId ? projectId : order.canvasId;
        await atomicJson(join(folderOf(projectId), name), { ...order, projectId, canvasId });
        await rm(join(former, name), { force: true });
      }
    }
  }

  /** The oldest first. Those that nobody asks for any more go. */
  async function list(projectId: string): Promise<CloudOrder[]> {
    const folder = folderOf(projectId);
    const names = (await readdir(folder).catch(unlessMissing)) ?? [];
    const orders: CloudOrder[] = [];
    for (const name of names) {
      if (!name.endsWith(ORDER)) continue;
      const path = join(folder, name);
      const order = await storedOrder(path);
      if (!order) continue;
      const now = Date.now();
      const { createdAt, oldSince = Number.POSITIVE_INFINITY } = order;
      if (now - Date.parse(createdAt) <= KEPT_MS) orders.push(order);
      else if (now - oldSince > DOUBT_MS) await settle(order);
      else if (oldSince > now) await atomicJson(path, { ...order, oldSince: now } satisfies CloudOrder);
    }
    return orders.sort((one, other) => one.createdAt.localeCompare(other.createdAt));
  }

  // Also of projects that nobody opens, or that are gone.
  void readdir(root)
    .then((ids) => Promise.all(ids.map(list)))
    .catch(() => {});

  return Object.freeze({
    async list(projectId: string): Promise<CloudOrder[]> {
      await bringAlong(projectId);
      return list(projectId);
    },

    submit(request: MediaProviderSubmitRequest): Submitted {
      const { orderId } = request.order ?? {};
      if (orderId === undefined) return ordered(request);
      const answer = ordered(request);
      underWay.set(orderId, answer);
      const end = () => underWay.delete(orderId);
      answer.then(end, end);
      return answer;
    },

    /** Waits where the provider is still at it. */
    async answer(named: Named): Submitted {
      const awaited = underWay.get(named.orderId);
      if (awaited) return awaited;
      const text = await readFile(fileOf(named, ANSWER), 'utf8').catch(unlessMissing);
      if (text !== undefined) return JSON.parse(text) as MediaProviderSubmitResult;
      const order = await storedOrder(fileOf(named, ORDER));
      if (!order) throw failure('media_provider_order_unknown');
      throw unconfirmed(order);
    },

    settle,
  });
}

/** Nothing where there is none, or none that can be understood. One that can't be read for a moment is no missing one. */
async function storedOrder(path: string): Promise<CloudOrder | undefined> {
  const order = parsedJson((await readFile(path, 'utf8').catch(unlessMissing)) ?? '');
  return holds(CLOUD_ORDER, order) ? order : undefined;
}

function unconfirmed(
  { orderId = '', providerId, modelId }: Partial<Named> & { providerId: string; modelId: string },
  cause?: unknown,
) {
  const provider = mediaProviderName(providerId);
  const place = accountPlaceOf(providerId) ?? provider;
  return failure(ORDER_UNCONFIRMED, { provider, place, orderId, providerId, modelId }, { cause });
}
