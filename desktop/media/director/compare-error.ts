export type ComparePhase = 'input' | 'readiness' | 'spawn' | 'worker' | 'protocol' | 'analysis';

/** Why two pictures were not compared, and how far it had come. */
export class DirectorCompareError extends Error {
  override readonly name = 'DirectorCompareError';
  readonly code: string;
  readonly phase: ComparePhase;

  constructor(code: string, phase: ComparePhase, message: string) {
    super(message);
    this.code = code;
    this.phase = phase;
  }
}
