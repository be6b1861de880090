/**
 * Milliseconds since the epoch that only pass. What is allowed for a while ends in time also when somebody sets the clock back;
 * and the steady clock of the system stands still while the machine sleeps.
 */
export function createElapsedClock(
  wall: () => number = Date.now,
  steady: () => number = () => performance.now(),
): () => number {
  let before = { wall: wall(), steady: steady() };
  let passed = before.wall;
  return () => {
    const now = { wall: wall(), steady: steady() };
    passed += Math.max(now.wall - before.wall, now.steady - before.steady, 0);
    before = now;
    return passed;
  };
}
