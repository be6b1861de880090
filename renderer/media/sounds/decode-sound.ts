/** Its context is closed again whatever happens: a browser has few of them. */
export async function decodeSound(sound: Blob, sampleRate?: number): Promise<AudioBuffer> {
  const context = new AudioContext(sampleRate ? { sampleRate } : undefined);
  try {
    return await context.decodeAudioData(await sound.arrayBuffer());
  } finally {
    await context.close();
  }
}
