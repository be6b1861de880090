// One page at a time works on a conversation, whichever browser, window or phone it is in. It keeps a socket open at the server
// for as long as it does.

/** In the query of the event socket: the conversation, in the project that stands beside it. */
export const HOLD_PARAMETER = 'holds';
/** Who it is: a page that lets go and takes hold again may be faster than the end of its first line. */
export const HOLDER_PARAMETER = 'holder';
/** The socket is closed with this code when another page works there. */
export const HELD_ELSEWHERE = 4409;
/** So often the page says that it is there. A phone in a pocket keeps its line open, and does nothing. */
export const HOLDER_WORD_MS = 20_000;
/** Pages in the background speak once a minute. */
export const HOLDER_SILENCE_MS = 150_000;
