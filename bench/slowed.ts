// SLOWED=4 measures pages as if the processor had a quarter of its pace, as the browser itself plays it.
export const slowedBy = Number(process.env.SLOWED) || 1;
