// The one order of clips, for making and for joining them.
interface TimedNode {
  readonly data: { readonly startTime?: unknown };
}

/** Sorting keeps the document's order among clips that begin together. */
export const compareClipStartTime = (one: TimedNode, other: TimedNode): number =>
  startOf(one) - startOf(other);

const startOf = ({ data }: TimedNode): number => Number(data.startTime) || 0;
