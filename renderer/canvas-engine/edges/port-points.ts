const FIRST_PORT = 60;
const PORT_STEP = 32;

/** The height of a port's centre on its card, which is also where its edges end. */
export const portTop = (index: number): number => FIRST_PORT + index * PORT_STEP;
