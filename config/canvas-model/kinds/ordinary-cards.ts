/** Cards that take part in ordinary links and runs. */
export const isOrdinaryCardType = (type: string, override = false): boolean =>
  !override && type !== 'table' && type !== 'story_timeline';
