// Starts child processes and ends them with everything they started.
export {};
