// Spreads the painting of many small pictures over the frames, so that none of them is late.
export interface PaintQueue {
  request(element: Element, paint: () => void): void;
  /** Goes before the others that wait. */
  prioritize(element: Element): void;
  cancel(element: Element): void;
  /** The nearest are painted first. Answers the way to call it off. */
  reveal(element: Element, distance: number, paint: () => void): () => void;
}

const REQUESTS_PER_FRAME = 12;
const REVEALS_PER_FRAME = 4;
const BUDGET_MS = 6;

interface Reveal {
  element: Element;
  distance: number;
  paint: () => void;
}

export function createPaintQueue(
  onFrame: (work: () => void) => void = (work) => void requestAnimationFrame(work),
  now: () => number = () => performance.now(),
): PaintQueue {
  const requests = new Map<Element, () => void>();
  let reveals: Reveal[] = [];
  let isSorted = true;
  let priority: Element | null = null;
  let isScheduled = false;

  function schedule(): void {
    // At most one frame is asked for at a time, and none while nothing waits.
    if (isScheduled || (requests.size === 0 && reveals.length === 0)) return;
    isScheduled = true;
    onFrame(run);
  }

  function run(): void {
    isScheduled = false;
    const deadline = now() + BUDGET_MS;
    // Thirty quick requests take three frames, as 12, 12 and 6; slow ones stop earlier, at the
    // deadline.
    for (let done = 0; done < REQUESTS_PER_FRAME && requests.size > 0 && now() < deadline; done += 1) {
      const element = priority && requests.has(priority) ? priority : requests.keys().next().value!;
      const paint = requests.get(element)!;
      // Taken out before painting, so that paint may request the same element again.
      requests.delete(element);
      paint();
    }
    if (!isSorted) reveals.sort((one, other) => one.distance - other.distance);
    isSorted = true;
    for (let done = 0; done < REVEALS_PER_FRAME && reveals.length > 0; done += 1) {
      // The first reveal goes ahead even when requests have used up the budget, so reveals move on
      // in each frame.
      if (done > 0 && now() >= deadline) break;
      reveals.shift()!.paint();
    }
    schedule();
  }

  return Object.freeze<PaintQueue>({
    request(element, paint) {
      // A second request for a waiting element replaces its paint but keeps its place in the line.
      requests.set(element, paint);
      schedule();
    },
    prioritize(element) {
      // Only the latest element has priority. It asks for no frame and has no effect until that
      // element has a request.
      priority = element;
    },
    cancel(element) {
      // Reveals are not touched; they are called off by the function that reveal() returns.
      requests.delete(element);
    },
    reveal(element, distance, paint) {
      const reveal = { element, distance, paint };
      reveals.push(reveal);
      isSorted = false;
      schedule();
      return () => {
        // Compares the entry, not the element, so other reveals of the same element stay.
        reveals = reveals.filter((each) => each !== reveal);
      };
    },
  });
}
