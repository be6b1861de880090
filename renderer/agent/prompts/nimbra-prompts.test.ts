/*
 * Sends small workflow graphs through nimbraPromptOverrides with the real rewriter behind it,
 * while the language model and the guide give prepared answers. Each test first registers a
 * rewriter with its own replies, then compares the overrides, the requests the model was sent, or
 * the error. The registration is shared by the whole module, so a test has to make its own before
 * it asks for overrides.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { messageFor } from '../../../config/contracts/messages/message-for.ts';
import {
  nimbraPromptOverrides,
  registerNimbraPromptRewriter,
} from '../../media-generation/nimbra/prompt-preparation.ts';
import { rewriteNimbraGenerationPrompt } from './rewrite-nimbra-prompt.ts';

/**
 * The three fields in the order that the format check accepts.
 */
const form = (text: string) =>
  `integrated_multimodal_description: ${text}\noverall_soundscape: Wind.\nnon_diegetic_music: None.`;
const film = (prompt: string) => ({ a: { class_type: 'OrvexNimbraImageToVideo', inputs: { prompt } } });
const projectId = 'p';

/** A model that gives these answers, and what it was sent. */
function answering(...replies: string[]) {
  const sent: { prompt: string; systemPrompt?: string }[] = [];
  const host = {
    chosen: async () => ({ provider: 'test' }),
    // The end of the entry matters: the rewriter picks the guide by "/base-en.txt".
    guide: async () => [{ id: 'g', entry: 'x/references/base-en.txt', sha256: '', content: 'THE GUIDE' }],
    transport: {
      async background(request: (typeof sent)[number]) {
        sent.push(request);
        // Replies are used up in order; a request beyond them gets an empty answer.
        return replies.shift() ?? '';
      },
    },
  };
  registerNimbraPromptRewriter((request) => rewriteNimbraGenerationPrompt(request, host as never));
  return sent;
}

test('what people write gets the form of the model, at the second try at the latest', async () => {
  // The first reply lacks the form. The second has it inside a code fence, which has to be gone
  // from the result.
  const sent = answering('一只船', `\`\`\`text\n${form('A boat.')}\n\`\`\``);
  // This value takes the place of the "x" in the graph, so it is what the model must be given as
  // its brief.
  const existing = [{ node_id: 'a', parameter: 'prompt', value: '湖上的船' }];
  assert.deepEqual(await nimbraPromptOverrides(film('x'), existing, { projectId }), [
    { node_id: 'a', parameter: 'prompt', value: form('A boat.') },
  ]);
  assert.match(sent[0]!.systemPrompt!, /THE GUIDE$/);
  // Nothing but the brief: JSON.stringify drops fields that are undefined, and there is no fault
  // to report at the first try.
  assert.deepEqual(JSON.parse(sent[0]!.prompt), { brief: '湖上的船' });
  assert.match(JSON.parse(sent[1]!.prompt).formatIssue, /三段式/);
});

test('an agent’s own prompt is left alone while it has the form', async () => {
  const sent = answering(form('Another boat.'));
  const asked = { projectId, authoredByAgent: true };
  assert.deepEqual(await nimbraPromptOverrides(film(form('A boat.')), [], asked), []);
  assert.equal(sent.length, 0);
  // Without the form an agent's prompt is rewritten too, with the one reply that is still there.
  assert.equal((await nimbraPromptOverrides(film('a boat'), [], asked)).length, 1);
});

test('what can’t be written says why, and a cancel stays one', async () => {
  // Two replies without the form use up both tries.
  answering('no', 'no');
  const failed = await nimbraPromptOverrides(film('船'), [], { projectId }).catch((error) => error);
  assert.equal(failed.code, 'NIMBRA_PROMPT_REWRITE_FAILED');
  assert.match(failed.message, /^Nimbra 提示词增强未完成：Agent 未能整理出有效的 Nimbra 提示词。当前 Nimbra/);
  assert.match(messageFor(failed, 'en'), /three fields/);
  const stop = new AbortController();
  stop.abort(new Error('stopped'));
  // The signal is aborted beforehand, and its own reason must come out, not the failure that wraps
  // other errors.
  const cancelled = nimbraPromptOverrides(film('船'), [], { projectId, signal: stop.signal });
  await assert.rejects(cancelled, /^Error: stopped$/);
});
