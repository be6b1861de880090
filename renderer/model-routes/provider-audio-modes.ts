// Whether a cloud service speaks, plays music or makes other sounds.
/** Of a cloud service, by what it declares. */
export function providerAudioGenerationModes({
  operations = ['generate'],
  audioTask,
}: {
  readonly operations?: readonly string[];
  readonly audioTask?: string;
}): string[] {
  if (!operations.includes('generate')) return [];
  return [audioTask === 'music' ? 'music' : audioTask === 'speech' ? 'native' : 'audio'];
}
