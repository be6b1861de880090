/*
 * Checks the previews of settings against an inspection that answers only when told to, so that
 * each test decides what happens while a call is still open. One test follows a slider through
 * late, unusable and unwanted answers; the other looks at the requests alone.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { MediaInspectionRequest } from '../../config/contracts/media/media-inspection.ts';
import {
  createInspectionPreviews,
  type InspectionSubject,
  inspectionRequest,
  NO_PREVIEW,
} from './inspection-preview.ts';

const film = (settings: object, more: Partial<InspectionSubject> = {}): InspectionSubject => ({
  projectId: 'p',
  assetId: 'film',
  field: 'colorSettings',
  settings: JSON.stringify(settings),
  ...more,
});
const picture = (imageUrl: string) => ({ contentItems: [{ type: 'inputImage', imageUrl }] });

/** Every request waits until the test answers it. */
function watchedPreviews() {
  const asked: { request: MediaInspectionRequest; answer(value: unknown): Promise<void> }[] = [];
  let state = NO_PREVIEW;
  const previews = createInspectionPreviews(
    (request) => {
      const { promise, resolve } = Promise.withResolvers<unknown>();
      const answer = async (value: unknown) => {
        // Waiting for setImmediate lets all that follows from the answer run first: the state is
        // told and the next request is already in the list.
        resolve(value);
        await new Promise(setImmediate);
      };
      asked.push({ request, answer });
      return promise;
    },
    (change) => {
      // Changes are partial and laid over the state, so a url stays until another one is told.
      state = { ...state, ...change };
    },
  );
  return { previews, asked, state: () => state };
}

test('Of many moves of a slider, the last one is shown: no answer for older settings, and one call at a time', async () => {
  const { previews, asked, state } = watchedPreviews();
  let forget = previews.show(film({ brightness: 1 }));
  for (const brightness of [2, 3, 4]) {
    forget();
    forget = previews.show(film({ brightness }));
  }
  // The first call goes out within show itself. The three later wishes only replace one another
  // while it is open.
  assert.equal(asked.length, 1);
  await asked[0]!.answer(picture('data:image/jpeg;base64,b2xk'));
  // The answer for brightness 1 is thrown away, as a newer wish exists, and the call for 4 starts
  // at once.
  assert.deepEqual({ url: state().url, pending: state().pending }, { url: '', pending: true });
  assert.deepEqual(
    asked.map(({ request }) => request.colorSettings),
    [{ brightness: 1 }, { brightness: 4 }],
  );
  await asked[1]!.answer(picture('data:image/jpeg;base64,bmV3'));
  assert.deepEqual(state(), {
    source: 'colorSettings:p:film',
    url: 'data:image/jpeg;base64,bmV3',
    pending: false,
    failed: false,
  });

  forget();
  previews.show(film({ brightness: 5 }));
  await asked[2]!.answer(picture('data:image/webp;base64,b2Rk'));
  assert.deepEqual([state().failed, state().pending], [true, false], 'such a picture was never agreed on');
  // Forgotten as soon as it was shown: the request is already out, but its answer no longer
  // belongs to the newest wish.
  previews.show(film({ brightness: 6 }))();
  await asked[3]!.answer(picture('data:image/jpeg;base64,Z29uZQ=='));
  assert.equal(state().url, 'data:image/jpeg;base64,bmV3', 'the panel had closed');
});

test('Colours name a moment of a film always, a selection only when it is not the first', () => {
  const selection = { field: 'annotationSettings' } as const;
  const asked = [film({}), film({}, selection), film({}, { ...selection, time: 2.5 })].map(inspectionRequest);
  const common = { projectId: 'p', assetId: 'film', maxDim: 1024 };
  assert.deepEqual(asked, [
    { ...common, times: [0], colorSettings: {} },
    { ...common, annotationSettings: {} },
    { ...common, annotationAtSec: 2.5, annotationSettings: {} },
  ]);
  // Empty settings give no request at all.
  assert.equal(inspectionRequest({ ...film({}), settings: '' }), undefined);
});
