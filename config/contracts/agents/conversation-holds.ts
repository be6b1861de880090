// One page at a time works on a conversation, whichever browser, window or phone it is in. It keeps a socket open at the server
// for as long as it does.

/** In the query of the event socket: the conversation, in the project that stands beside it. */
export const HOLD_PARAMETER = 'holds';
/** The socket is closed with this code when another page works there. */
export const HELD_ELSEWHERE = 4409;
