// A whole speech model that is a few hundred bytes long.
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

/**
 * Follows the safetensors layout: eight bytes with the header's length, little-endian, then the
 * JSON header, then the data. The one tensor has 2 × 2 values of two bytes, which makes the eight
 * bytes that `data_offsets` states; change one and the other has to follow.
 */
export function testWeights(): Buffer {
  const header = Buffer.from(JSON.stringify({ a: { dtype: 'F16', shape: [2, 2], data_offsets: [0, 8] } }));
  const length = Buffer.alloc(8);
  length.writeBigUInt64LE(BigInt(header.length));
  return Buffer.concat([length, header, Buffer.alloc(8)]);
}

/** Answers a way to write further files into it, or these anew. */
export function writeTestModel(folder: string, config: object) {
  // Makes missing folders, replaces an existing file and answers its path. A Buffer is written as
  // it is, anything else as JSON.
  const write = (name: string, content: object | Buffer) => {
    const file = join(folder, name);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, content instanceof Buffer ? content : JSON.stringify(content));
    return file;
  };
  const identity = { model_type: 'qwen3_tts', tokenizer_type: 'qwen3_tts_tokenizer_12hz' };
  // The caller's fields come last, so a test can also override the identity.
  write('config.json', { ...identity, ...config });
  const names = ['generation_config', 'preprocessor_config', 'tokenizer_config', 'vocab'];
  for (const name of names) write(`${name}.json`, {});
  // As a Buffer, since JSON would put quotes around it.
  write('merges.txt', Buffer.from('#'));
  write('speech_tokenizer/preprocessor_config.json', {});
  write('speech_tokenizer/config.json', { model_type: 'qwen3_tts_tokenizer_12hz' });
  write('speech_tokenizer/model.safetensors', testWeights());
  return { write, file: write('model.safetensors', testWeights()) };
}
