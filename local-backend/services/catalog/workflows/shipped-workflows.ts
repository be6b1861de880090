// What the workflows that come along are called. The page translates both.

type Naming = readonly [title: string, makes: string];

/**
 * Keyed by the bare file name, which factsOf takes from the end of the path, and asked only for
 * bundled workflows: a user's own sdxl.json keeps its file name as title. The first text serves as
 * title and the second as description wherever none is stored. A bundled file missing here shows
 * its name without .json and no description.
 */
export const SHIPPED_WORKFLOWS: Readonly<Record<string, Naming>> = {
  'ace-step15.json': ['ACE-Step 1.5', '文生音乐'],
  'flux1-dev.json': ['FLUX.1 dev', '文生图'],
  'flux1-schnell.json': ['FLUX.1 schnell', '文生图'],
  'flux2-klein-edit.json': ['FLUX.2 klein 4B（图片编辑）', '图片编辑'],
  'flux2-klein.json': ['FLUX.2 klein 4B', '文生图'],
  'hunyuan3d21.json': ['Hunyuan3D 2.1', '图生 3D'],
  'hunyuanvideo15.json': ['HunyuanVideo 1.5', '文生视频'],
  'ltx2.json': ['LTX-2', '文生视频'],
  'qwen-image-edit.json': ['Qwen-Image-Edit 2511', '图片编辑'],
  'qwen-image.json': ['Qwen-Image 2512', '文生图'],
  'sd15.json': ['Stable Diffusion 1.5', '文生图'],
  'sdxl.json': ['Stable Diffusion XL', '文生图'],
  'sound-effect.json': ['ComfyUI 音效', '文生音效'],
  'stable-audio-open.json': ['Stable Audio Open', '文生音效'],
  'text-to-image.json': ['ComfyUI 文生图', '文生图'],
  'wan22-14b-image.json': ['Wan 2.2 14B（图生视频）', '图生视频'],
  'wan22-14b-text.json': ['Wan 2.2 14B（文生视频）', '文生视频'],
  'wan22-5b-image.json': ['Wan 2.2 5B（图生视频）', '图生视频'],
  'wan22-5b.json': ['Wan 2.2 5B', '文生视频'],
  'z-image-turbo.json': ['Z-Image Turbo', '文生图'],
};
