/*
 * Builds a small graph whose spoken prompt is in order, then replaces single nodes and counts the
 * issues that inspectNimbraDialogueOutputs reports.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { inspectNimbraDialogueOutputs } from './nimbra-dialogue-output-contract.ts';
import type { ComfyPromptGraph } from './prompt-graph.ts';

const node = (class_type: string, inputs: object) => ({ class_type, inputs }) as ComfyPromptGraph[string];
/**
 * A change replaces nodes by their id. The second sampler, 'other', is linked to nothing after it
 * until a case takes the sound from there.
 */
const film = (change: Record<string, ComfyPromptGraph[string]> = {}): ComfyPromptGraph => ({
  words: node('OrvexNimbraImageToVideo', { prompt: 'She says <d> hello </d>' }),
  sampler: node('KSampler', { positive: ['words', 0] }),
  other: node('KSampler', { positive: ['words', 0] }),
  split: node('LTXVSeparateAVLatent', { av_latent: ['sampler', 0] }),
  pictures: node('VAEDecode', { samples: ['split', 0], vae: ['pictureVae', 0] }),
  sound: node('VAEDecodeAudio', { samples: ['split', 1], vae: ['soundVae', 0] }),
  pictureVae: node('VAELoader', { vae_name: 'orvex_nimbra_video_vae.safetensors' }),
  soundVae: node('VAELoader', { vae_name: 'orvex_nimbra_audio_vae.safetensors' }),
  film: node('CreateVideo', { images: ['pictures', 0], audio: ['sound', 0] }),
  save: node('SaveVideo', { video: ['film', 0] }),
  ...change,
});

test('spoken words need the sound of the very sample that is seen', () => {
  // In order: the sound is left out, taken from the picture's output of the separator, taken from
  // another sampler with the same words, and the pictures are decoded with the sound's VAE. In the
  // last case the tags hold only a space, so nothing is spoken and a film without sound is fine.
  const cases: [change: Record<string, ComfyPromptGraph[string]>, issues: number][] = [
    [{}, 0],
    [{ film: node('CreateVideo', { images: ['pictures', 0] }) }, 1],
    [{ sound: node('VAEDecodeAudio', { samples: ['split', 0], vae: ['soundVae', 0] }) }, 1],
    [{ sound: node('VAEDecodeAudio', { samples: ['other', 0], vae: ['soundVae', 0] }) }, 1],
    [{ pictures: node('VAEDecode', { samples: ['split', 0], vae: ['soundVae', 0] }) }, 1],
    [
      {
        words: node('OrvexNimbraImageToVideo', { prompt: 'Silence <d> </d>' }),
        film: node('CreateVideo', { images: ['pictures', 0] }),
      },
      0,
    ],
  ];
  for (const [change, issues] of cases) {
    // Only SaveVideo is marked as an output, so the other nodes count as far as they lead to it.
    const found = inspectNimbraDialogueOutputs(film(change), { SaveVideo: { output_node: true } });
    assert.equal(found.length, issues, JSON.stringify(change));
  }
});
