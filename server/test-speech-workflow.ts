// A workflow of ComfyUI that speaks in the voice of a recording, and the review that says where it takes both.
import { createHash } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

export const SPEECH_WORKFLOW = 'bundled:speak.json';

export function addSpeechWorkflow(installation: string, comfy: string): void {
  const node = (class_type: string, inputs: object) => ({ class_type, inputs });
  const graph = {
    hear: node('LoadAudio', { audio: 'none.wav' }),
    say: node('SpeakInVoice', { text: 'none', voice: ['hear', 0] }),
    save: node('SaveAudio', { audio: ['say', 0], filename_prefix: 'speech' }),
  };
  const text = JSON.stringify(graph);
  writeFileSync(join(installation, 'workflows', 'speak.json'), text);
  const slot = (node_id: string, parameter: string) => ({ node_id, parameter });
  const file = join(installation, 'config', 'frozen-comfyui.json');
  const policy = JSON.parse(readFileSync(file, 'utf8'));
  policy.workflows[SPEECH_WORKFLOW] = {
    sha256: createHash('sha256').update(text).digest('hex'),
    requiredNodeTypes: Object.values(graph).map((each) => each.class_type),
    semanticSlots: { prompt: slot('say', 'text'), inputAudio: slot('hear', 'audio') },
    voiceCatalog: { voices: [], referenceAudio: true, task: 'speech' },
  };
  writeFileSync(file, JSON.stringify(policy));
  // The workflow names it until it gets a recording.
  mkdirSync(join(comfy, 'ComfyUI', 'input'), { recursive: true });
  writeFileSync(join(comfy, 'ComfyUI', 'input', 'none.wav'), '');
}
