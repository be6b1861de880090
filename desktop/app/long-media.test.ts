/*
 * Runs both ends of the transfer against each other: the desktop side that shortens answers and
 * hands out parts, and the page side that puts them together. A stubbed `invoke` joins them and
 * notes the length of each part.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type {
  LongMediaRequest,
  MediaProviderQueryResult,
} from '../../config/contracts/cloud-media/provider-requests.ts';
import { withWholeMedia } from '../../window-bridge/long-media.ts';
import { createLongMedia } from './long-media.ts';

test('a film reaches the page in parts, and whole', async (context) => {
  // Twenty times 1024 × 1024 characters and four more: with parts of at most eight times that, it
  // takes three, of 8, 8 and a little over 4.
  const film = { base64: `${'film'.repeat(5 * 1024 * 1024)}end=`, contentType: 'video/mp4' };
  const answer = (media: object): MediaProviderQueryResult => ({
    ok: true,
    providerId: 'runway',
    status: 200,
    response: { id: 7, _media: media },
  });
  // Enabled before the holder exists, so its timers are the mocked ones.
  context.mock.timers.enable({ apis: ['setTimeout'] });
  const media = createLongMedia();
  const lengths: number[] = [];
  const invoke = async (_channel: string, request: unknown) => {
    const part = media.part(request as LongMediaRequest);
    lengths.push(part.length);
    return part;
  };
  const short = answer({ base64: 'cG5n', contentType: 'image/png' });
  // A short answer comes back as the very same object and asks for no part, so `lengths` counts
  // the film alone.
  assert.equal(await withWholeMedia({ invoke }, media.shortened(short)), short);

  const ticket = media.shortened(answer(film));
  assert.deepEqual(await withWholeMedia({ invoke }, ticket), answer(film));
  assert.deepEqual([lengths.length, Math.max(...lengths)], [3, 8 * 1024 * 1024]);
  const expired = { message: 'media_provider_output_expired' };
  await assert.rejects(withWholeMedia({ invoke }, ticket), expired, 'it was given away');

  // This ticket is not redeemed before the minute passes, so time alone makes it expire.
  const forgotten = media.shortened(answer(film));
  context.mock.timers.tick(60_000);
  await assert.rejects(withWholeMedia({ invoke }, forgotten), expired);
});
