const TURNING = /[\u202a-\u202e\u2066-\u2069]/g;

/** Signs that turn the order of what stands around them are shown by their number: whoever agrees to a text reads it as it is. */
export const withVisibleOrder = (text: string): string =>
  text.replace(TURNING, (sign) => `\\u${sign.charCodeAt(0).toString(16)}`);
