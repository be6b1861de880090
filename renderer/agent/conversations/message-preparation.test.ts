/*
 * Checks how cards and pasted words get from a written message to the model. One helper sends a
 * message through prepareMessage and feeds the resulting prompt to mediaNamedIn, so that what is
 * listed and what is shown are measured on the same text. The other tests build a prompt with two
 * appendices by hand, or paste a letter and ask saidWith about it. The backends answer from fixed
 * data held in each test.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { nodeReference } from '../../../config/contracts/agents/composer-references.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { openTypingPage } from '../../chat/test-typing.ts';
import { textGenerationPrompt } from '../../chat/text-generation.ts';
import { mediaNamedIn, prepareMessage, saidWith } from './message-preparation.ts';
import { projectReferencesAppendix } from './provider-prompt.ts';

const PLACE = { projectId: 'film', canvasId: 'film' };

/** Which chosen cards a request names to its model, and how many pictures it shows. */
async function toldOf(said: string, count: number, type = 'image', data: object = {}) {
  const nodes = Array.from({ length: count }, (_, at) => ({ id: `card_${at}`, type, data }));
  const backend = testBackend({
    projectOpen: async () => ({ document: { nodes, edges: [] } }),
    projectReadModels: async () => ({ assets: {} }),
  } as never);
  const selection = { ...PLACE, nodeIds: nodes.map(({ id }) => id) };
  const message = {
    tokens: [{ type: 'text', text: said }] as never,
    references: [],
    annotations: [],
    selection,
  };
  const { providerPrompt } = await prepareMessage(message, { ...PLACE, backend });
  const { results } = await mediaNamedIn(providerPrompt, 'seen', { ...PLACE, backend });
  // A prompt that lists no card gives no match at all, hence the fallback to 0.
  return { named: providerPrompt.match(/exactReferenceId/g)?.length ?? 0, shown: results.length };
}

test('something can be wanted in an empty card, and of as many cards as one likes', async () => {
  const empty = await toldOf('Make a picture of a cat in the selected node', 1);
  // A card without an asset is still listed, since the request is about it, but there is no
  // picture to show.
  assert.deepEqual(empty, { named: 1, shown: 0 });
  const pictures = await toldOf('Put the selected nodes in a row', 12, 'image', { assetId: 'asset:boat' });
  // Twelve cards are more than maxItems, so their selection isn't listed in the prompt, and
  // mediaNamedIn finds nothing to look at.
  assert.deepEqual(pictures, { named: 0, shown: 0 });
  assert.deepEqual(await toldOf('Put the selected nodes in a row', 40, 'text'), { named: 0, shown: 0 });
});

test('pictures that are added to a request are seen, however many it named before', async () => {
  const nodes = Array.from({ length: 9 }, (_, at) => ({
    ...{ id: `card_${at}`, type: 'image' },
    data: { assetId: `asset:${at}` },
  }));
  // Keeps the order of the inspections, so the test sees which cards were looked at and not just
  // how many.
  const looked: string[] = [];
  const picture = { type: 'inputImage', imageUrl: 'data:image/png;base64,AAAA' };
  const backend = testBackend({
    projectOpen: async () => ({ document: { nodes, edges: [] } }),
    async mediaInspect({ assetId }: { assetId: string }) {
      looked.push(assetId);
      return { contentItems: [picture] };
    },
  } as never);
  const naming = (...places: number[]) =>
    projectReferencesAppendix(
      places.map((at) => ({ ...nodeReference('film', `card_${at}`, 'It'), authoritativeLabel: 'It' })),
    );
  // Each call of naming writes an appendix of its own, so this reads as two messages: five cards,
  // then four.
  const context = naming(0, 1, 2, 3, 4) + naming(5, 6, 7, 8);
  const { results } = await mediaNamedIn(context, 'seen', { ...PLACE, backend });
  // The last four are kept. The five before them would make nine, which is over the limit, so that
  // whole group is left out and not cut to fit.
  assert.deepEqual([results.length, looked], [4, ['asset:5', 'asset:6', 'asset:7', 'asset:8']]);
});

test('a message with a letter that was pasted stays known as such, whatever is pasted later', () => {
  const letter = 'Hi Ann,\nplease make four posters for our shop.\nYours, Ben';
  const { paste } = openTypingPage();
  paste(letter);
  // Only the text is handed over, so what was pasted has to be remembered outside of these
  // arguments.
  const isOfOthers = (text: string) =>
    saidWith(text, { tokens: [], references: [], annotations: [] }, []).ofOthers;
  assert.equal(isOfOthers(`What does she want?\n${letter}`), true);
  // The field is left off and not set to false, so undefined is what an unmarked text gives.
  assert.equal(isOfOthers('Draw a boat\nand a lighthouse'), undefined);
  assert.equal(isOfOthers(textGenerationPrompt('script', letter)), undefined);
});
