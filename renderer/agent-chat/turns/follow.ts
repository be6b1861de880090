// Whether the list goes along with a growing answer. The reader's place belongs to the reader.

export interface ListPlace {
  scrollTop: number;
  previousTop: number;
  scrollHeight: number;
  clientHeight: number;
  /** The reader has left the end. */
  isAway: boolean;
  /** The reader's own hand moves the list, not its growth. */
  isByHand: boolean;
}

/** Still the end for somebody who reads there. */
const END_PX = 24;
/** From here on it is worth a way back. */
const FAR_PX = 120;

export function followedPlace(place: ListPlace): { isAway: boolean; isPinned: boolean } {
  const { scrollTop, previousTop, isAway, isByHand } = place;
  const hasLeft = isByHand && scrollTop < previousTop;
  const isAtEnd = distanceFromEnd(place) <= (hasLeft ? 1 : END_PX);
  if (isAtEnd) return { isAway: false, isPinned: true };
  const stays = isAway || isByHand;
  return { isAway: stays, isPinned: !stays };
}

export const showsWayBack = (
  place: Pick<ListPlace, 'scrollTop' | 'scrollHeight' | 'clientHeight'>,
): boolean => distanceFromEnd(place) > FAR_PX;

const distanceFromEnd = ({
  scrollTop,
  scrollHeight,
  clientHeight,
}: Pick<ListPlace, 'scrollTop' | 'scrollHeight' | 'clientHeight'>): number =>
  scrollHeight - clientHeight - scrollTop;
