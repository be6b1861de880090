// In which form the passes of a timeline hand their film on.

export const WIDTH = 1920;
export const HEIGHT = 1080;
export const FRAMES_PER_SECOND = 24;

export const H264 = ['-c:v', 'libx264', '-pix_fmt', 'yuv420p', '-preset', 'medium', '-crf', '18'];
export const AAC = ['-c:a', 'aac', '-b:a', '192k'];
export const FAST_START = ['-movflags', '+faststart'];
